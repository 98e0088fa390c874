#include "render/tunnel_cuts.h"

#include <epoxy/gl.h>

#include <algorithm>
#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include "geometry/geo_cache.h"
#include "model/plane.h"

namespace {

constexpr float kMargin = 0.3f;    // m around the tube, so that no ground shows through its wall
constexpr float kStraight = 0.1f;  // m by which a simplified axis may leave the tube's own

// The axis with the points left out that lie on the straight between their neighbours.
std::vector<glm::vec3> simplified(const std::vector<glm::vec3>& axis) {
    std::vector<glm::vec3> kept;
    size_t from = 0;
    for (size_t i = 0; i < axis.size(); ++i) {
        const bool last = i + 1 == axis.size();
        bool needed = i == 0 || last;
        for (size_t k = from + 1; !needed && k <= i; ++k) {
            const glm::vec3 along = axis[i + 1] - axis[from], to = axis[k] - axis[from];
            const float squared = glm::dot(along, along);
            const float t = squared > 0 ? glm::dot(to, along) / squared : 0;
            needed = glm::distance(to, along * t) > kStraight;
        }
        if (!needed) continue;
        kept.push_back(axis[i]);
        from = i;
    }
    return kept;
}

bool overlaps(const GpuMesh& chunk, const glm::vec2& low, const glm::vec2& high) {
    return low.x < chunk.boundsMax.x && high.x > chunk.boundsMin.x && low.y < chunk.boundsMax.z && high.y > chunk.boundsMin.z;
}

}  // namespace

void TunnelCuts::refresh(const GeoCache& geo) {
    if (geo.tunnelVersion == version_) return;
    version_ = geo.tunnelVersion;
    ranges_.clear();
    if (geo.tunnels.empty()) return;

    std::vector<std::vector<glm::vec3>> axes;
    for (const TunnelShape& tunnel : geo.tunnels) axes.push_back(simplified(tunnel.axis));
    std::vector<glm::vec4> texels;
    ranges_.resize(geo.terrainMeshes.size());
    for (size_t chunk = 0; chunk < ranges_.size(); ++chunk) {
        ranges_[chunk].first = int(texels.size() / 2);
        for (size_t t = 0; t < axes.size(); ++t) {
            const TunnelShape& tunnel = geo.tunnels[t];
            const float radius = tunnel.radius + kMargin;
            if (!overlaps(geo.terrainMeshes[chunk], tunnel.boxMin, tunnel.boxMax)) continue;
            for (size_t i = 1; i < axes[t].size(); ++i) {
                const glm::vec3 &a = axes[t][i - 1], &b = axes[t][i];
                if (!overlaps(geo.terrainMeshes[chunk], glm::min(inPlan(a), inPlan(b)) - radius,
                              glm::max(inPlan(a), inPlan(b)) + radius))
                    continue;
                texels.insert(texels.end(), {glm::vec4(a, radius), glm::vec4(b, 0)});
            }
        }
        ranges_[chunk].second = int(texels.size() / 2) - ranges_[chunk].first;
    }
    if (!buffer_) {
        glGenBuffers(1, &buffer_);
        glGenTextures(1, &texture_);
    }
    glBindBuffer(GL_TEXTURE_BUFFER, buffer_);
    glBufferData(GL_TEXTURE_BUFFER, GLsizeiptr(std::max<size_t>(texels.size(), 1) * sizeof(glm::vec4)),
                 texels.empty() ? nullptr : texels.data(), GL_STATIC_DRAW);
    glBindTexture(GL_TEXTURE_BUFFER, texture_);
    glTexBuffer(GL_TEXTURE_BUFFER, GL_RGBA32F, buffer_);
}

std::pair<int, int> TunnelCuts::of(int chunk) const { return chunk < int(ranges_.size()) ? ranges_[chunk] : std::pair(0, 0); }

void TunnelCuts::release() {
    if (buffer_) glDeleteBuffers(1, &buffer_);
    if (texture_) glDeleteTextures(1, &texture_);
    *this = {};
}
