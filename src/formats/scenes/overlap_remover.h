#pragma once
// Where streets cross without a junction, or a roundabout takes in what leads to it, surfaces lie on one another. Renderers that
// follow rays of light show such places black, so each is exported only once.

#include <array>
#include <cstdint>
#include <deque>
#include <glm/vec3.hpp>
#include <unordered_map>
#include <vector>

struct SurfacePoint {
    glm::vec3 pos, normal;
};

class OverlapRemover {
public:
    using Triangle = std::array<SurfacePoint, 3>;

    // What lies on none of the triangles that were added before, cut into triangles. Valid until the next call.
    const std::vector<Triangle>& add(const Triangle& triangle);

private:
    std::deque<std::array<glm::vec3, 3>> taken_;
    std::unordered_map<uint64_t, std::vector<uint32_t>> cells_;  // places in `taken_`
    std::vector<Triangle> rest_;
};
