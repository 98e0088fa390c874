#include "render/tunnel_cuts.h"

#include <epoxy/gl.h>

#include <algorithm>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <numeric>

#include "geometry/box_grid.h"
#include "geometry/geo_cache.h"
#include "geometry/tunnel_shape.h"
#include "model/plane.h"

namespace {

constexpr float kMargin = 0.3f;    // m around the tube, so that no ground shows through its wall
constexpr float kOpenAbove = 1;    // marks a triangle of the plan, over which there is no ground at all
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

struct Tube {
    std::vector<glm::vec3> axis;
    float radius;
    float reachStart = 0, reachEnd = 0;  // m into tubes that it goes on into

    glm::vec3 dir(size_t piece) const {
        const glm::vec3 along = axis[piece + 1] - axis[piece];
        return along / std::max(glm::length(along), 1e-4f);
    }
    size_t pieces() const { return axis.size() - 1; }
    // Both ends of a straight piece that leaves no gap to its neighbours.
    std::pair<glm::vec3, glm::vec3> piece(size_t i) const {
        const glm::vec3 along = dir(i);
        const float before = i > 0 ? reachRound(dir(i - 1), along, radius) : reachStart;
        const float after = i + 1 < pieces() ? reachRound(along, dir(i + 1), radius) : reachEnd;
        return {axis[i] - before * along, axis[i + 1] + after * along};
    }
};

std::vector<Tube> tubesOf(const std::vector<TunnelShape>& tunnels) {
    constexpr float kJoined = 1;  // m between the ends of two tubes that are one
    std::vector<Tube> tubes;
    for (const TunnelShape& tunnel : tunnels)
        if (Tube tube{simplified(tunnel.axis), tunnel.radius + kMargin}; tube.axis.size() > 1) tubes.push_back(std::move(tube));

    struct End {
        glm::vec3 at, out;
        size_t tube;
    };
    std::vector<End> ends;
    for (size_t i = 0; i < tubes.size(); ++i) {
        ends.push_back({tubes[i].axis.front(), -tubes[i].dir(0), i});
        ends.push_back({tubes[i].axis.back(), tubes[i].dir(tubes[i].pieces() - 1), i});
    }
    std::vector<size_t> order(ends.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::sort(order, {}, [&](size_t i) { return ends[i].at.x; });
    for (size_t i = 0; i < order.size(); ++i)
        for (size_t k = i + 1; k < order.size() && ends[order[k]].at.x - ends[order[i]].at.x < kJoined; ++k) {
            const End &a = ends[order[i]], &b = ends[order[k]];
            if (glm::distance(a.at, b.at) > kJoined || a.tube == b.tube) continue;
            for (const size_t end : {order[i], order[k]}) {
                Tube& tube = tubes[ends[end].tube];
                float& reach = end % 2 ? tube.reachEnd : tube.reachStart;
                reach = std::max(reach, reachRound(a.out, -b.out, tube.radius));
            }
        }
    return tubes;
}

void addBox(BoxGrid& boxes, uint32_t id, const Tube& tube) {
    glm::vec3 low(1e30f), high(-1e30f);
    for (size_t i = 0; i < tube.pieces(); ++i) {
        const auto [a, b] = tube.piece(i);
        low = glm::min(low, glm::min(a, b));
        high = glm::max(high, glm::max(a, b));
    }
    boxes.set(id, low - tube.radius, high + tube.radius);
}

bool overlaps(const GpuMesh& chunk, const glm::vec2& low, const glm::vec2& high) {
    return low.x < chunk.boundsMax.x && high.x > chunk.boundsMin.x && low.y < chunk.boundsMax.z && high.y > chunk.boundsMin.z;
}

}  // namespace

void TunnelCuts::refresh(const GeoCache& geo) {
    if (geo.tunnelVersion == version_) return;
    version_ = geo.tunnelVersion;
    ranges_.clear();
    if (geo.tunnels.empty() && geo.cuttings.empty()) return;

    const std::vector<Tube> tubes = tubesOf(geo.tunnels);
    BoxGrid boxes;  // of the tubes, by their place in the list: a city has thousands of them and of chunks
    for (size_t i = 0; i < tubes.size(); ++i) addBox(boxes, uint32_t(i), tubes[i]);
    std::vector<glm::vec4> texels;
    ranges_.resize(geo.terrainMeshes.size());
    for (size_t chunk = 0; chunk < ranges_.size(); ++chunk) {
        ranges_[chunk].first = int(texels.size() / 2);
        for (const uint32_t id : boxes.touching(geo.terrainMeshes[chunk].boundsMin, geo.terrainMeshes[chunk].boundsMax))
            for (size_t i = 0; i < tubes[id].pieces(); ++i) {
                const Tube& tube = tubes[id];
                const auto [a, b] = tube.piece(i);
                if (overlaps(geo.terrainMeshes[chunk], glm::min(inPlan(a), inPlan(b)) - tube.radius,
                             glm::max(inPlan(a), inPlan(b)) + tube.radius))
                    texels.insert(texels.end(), {glm::vec4(a, tube.radius), glm::vec4(b, 0)});
            }
        for (const Cutting& cutting : geo.cuttings) {
            if (!overlaps(geo.terrainMeshes[chunk], cutting.boxMin, cutting.boxMax)) continue;
            for (const auto& [a, b, c] : cutting.open)
                if (overlaps(geo.terrainMeshes[chunk], glm::min(glm::min(a, b), c), glm::max(glm::max(a, b), c)))
                    texels.insert(texels.end(), {glm::vec4(a, b), glm::vec4(c, 0, kOpenAbove)});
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
