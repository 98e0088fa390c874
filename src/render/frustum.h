#pragma once
// What a camera can see, as six planes.

#include <glm/geometric.hpp>
#include <glm/mat4x4.hpp>
#include <glm/matrix.hpp>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>

struct Frustum {
    explicit Frustum(const glm::mat4& viewProj) {
        const glm::mat4 rows = glm::transpose(viewProj);
        for (int axis = 0; axis < 3; ++axis) {
            planes[2 * axis] = rows[3] + rows[axis];
            planes[2 * axis + 1] = rows[3] - rows[axis];
        }
    }

    // May say yes for a box just outside a corner, never no for one inside.
    bool sees(const glm::vec3& low, const glm::vec3& high) const {
        for (const glm::vec4& plane : planes) {
            const glm::vec3 farthest(plane.x > 0 ? high.x : low.x, plane.y > 0 ? high.y : low.y, plane.z > 0 ? high.z : low.z);
            if (glm::dot(glm::vec3(plane), farthest) + plane.w < 0) return false;
        }
        return true;
    }

    glm::vec4 planes[6];
};

// m from a point to the nearest point of a box.
inline float distanceToBox(const glm::vec3& p, const glm::vec3& low, const glm::vec3& high) {
    return glm::distance(p, glm::min(glm::max(p, low), high));
}
