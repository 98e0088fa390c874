#include "geometry/paint_quad.h"

#include <glm/geometric.hpp>

void markQuadST(MeshData& mesh, const Curve& curve, const Profile& profile, const std::array<glm::vec2, 4>& st,
                const std::array<glm::vec2, 4>& uv, const glm::vec4& rect, const glm::vec4& params) {
    const uint32_t first = static_cast<uint32_t>(mesh.markVerts.size());
    for (size_t k = 0; k < st.size(); ++k) {
        const float s = st[k].x, t = st[k].y;
        const CurveSample at = curve.at(s);
        addM(mesh, at.pos + t * at.side + profile.heightAt(s, t) * kUp, glm::normalize(glm::cross(at.side, at.dir)), uv[k], rect,
             params);
    }
    mesh.markIndices.insert(mesh.markIndices.end(), {first, first + 1, first + 2, first, first + 2, first + 3});
}
