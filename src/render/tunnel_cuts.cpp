#include "render/tunnel_cuts.h"

#include <epoxy/gl.h>

#include <algorithm>
#include <array>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <numeric>

#include "geometry/geo_cache.h"
#include "geometry/tunnel_shape.h"
#include "model/plane.h"

namespace {

constexpr float kMargin = 0.3f;    // m around the tube, so that no ground shows through its wall
constexpr float kOpenAbove = 1;    // marks a triangle of the plan, over which there is no ground at all
constexpr float kMostTilt = 0.4f;  // of a tube's floor; what is above is such a mark
constexpr float kStraight = 0.1f;  // m by which a simplified axis may leave the tube's own

// The points of an axis without those that lie on the straight between their neighbours.
std::vector<size_t> bendsOf(const std::vector<glm::vec3>& axis) {
    std::vector<size_t> kept;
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
        kept.push_back(i);
        from = i;
    }
    return kept;
}

struct Tube {
    explicit Tube(const TunnelShape& tunnel) : radius(tunnel.radius + kMargin) {
        for (const size_t i : bendsOf(tunnel.axis)) {
            axis.push_back(tunnel.axis[i]);
            tilts.push_back(tunnel.side[i].y / std::max(glm::length(inPlan(tunnel.side[i])), 0.1f));
        }
    }

    std::vector<glm::vec3> axis;
    std::vector<float> tilts;  // of the floor: m up per m to the right
    float radius;
    float reachStart = kPortalDepth, reachEnd = kPortalDepth;  // m, or farther into tubes that it goes on into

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
        if (Tube tube(tunnel); tube.axis.size() > 1) tubes.push_back(std::move(tube));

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

// What the shader gets of a straight piece of tunnel or of a cutting's triangle.
struct Piece {
    std::array<glm::vec4, 2> texels;
    glm::vec2 low, high;
};

std::vector<Piece> piecesOf(const GeoCache& geo) {
    std::vector<Piece> pieces;
    for (const Tube& tube : tubesOf(geo.tunnels))
        for (size_t i = 0; i < tube.pieces(); ++i) {
            const auto [a, b] = tube.piece(i);
            const float tilt = (tube.tilts[i] + tube.tilts[i + 1]) / 2;
            pieces.push_back({{glm::vec4(a, tube.radius), glm::vec4(b, std::min(tilt, kMostTilt))},
                              glm::min(inPlan(a), inPlan(b)) - tube.radius,
                              glm::max(inPlan(a), inPlan(b)) + tube.radius});
        }
    for (const Cutting& cutting : geo.cuttings)
        for (const auto& [a, b, c] : cutting.open)
            pieces.push_back(
                {{glm::vec4(a, b), glm::vec4(c, 0, kOpenAbove)}, glm::min(glm::min(a, b), c), glm::max(glm::max(a, b), c)});
    return pieces;
}

// Long tunnels that run slantwise come near few of the cells in their box.
bool reaches(const Piece& piece, const glm::vec2& centre, float halfDiagonal) {
    const auto& [a, b] = piece.texels;
    return b.w == kOpenAbove ||
           nearestOnSegment(inPlan(glm::vec3(a)), inPlan(glm::vec3(b)), centre).distance < a.w + halfDiagonal;
}

}  // namespace

void TunnelCuts::refresh(const GeoCache& geo) {
    constexpr int kAcrossChunk = 8;  // cells
    if (geo.tunnelVersion == version_) return;
    version_ = geo.tunnelVersion;
    cells_ = {0, 0};
    if ((geo.tunnels.empty() && geo.cuttings.empty()) || geo.terrainMeshes.empty()) return;

    const GpuMesh& corner = geo.terrainMeshes.front();
    const glm::vec2 origin = inPlan(corner.boundsMin);
    const float cell = std::max(corner.boundsMax.x - corner.boundsMin.x, corner.boundsMax.z - corner.boundsMin.z) / kAcrossChunk;
    if (!(cell > 0)) return;
    cells_ = kAcrossChunk * glm::ivec2(geo.chunksX, geo.chunksZ);
    place_ = glm::vec3(origin, 1 / cell);

    const std::vector<Piece> pieces = piecesOf(geo);
    std::vector<std::pair<int, int>> places;  // cells, and the pieces in them
    for (size_t i = 0; i < pieces.size(); ++i) {
        const glm::vec2 last(cells_ - 1);
        const glm::ivec2 from(glm::clamp(glm::floor((pieces[i].low - origin) / cell), glm::vec2(0), last));
        const glm::ivec2 to(glm::clamp(glm::floor((pieces[i].high - origin) / cell), glm::vec2(0), last));
        for (int z = from.y; z <= to.y; ++z)
            for (int x = from.x; x <= to.x; ++x)
                if (reaches(pieces[i], origin + cell * (glm::vec2(x, z) + 0.5f), cell * 0.71f))
                    places.emplace_back(z * cells_.x + x, int(i));
    }
    std::ranges::sort(places);

    // First a texel for each cell, with the place and number of its pieces.
    std::vector<glm::vec4> texels(size_t(cells_.x) * cells_.y, glm::vec4(0));
    texels.reserve(texels.size() + 2 * places.size());
    for (const auto& [at, piece] : places) {
        if (texels[at].y == 0) texels[at].x = float(texels.size());
        ++texels[at].y;
        texels.insert(texels.end(), pieces[piece].texels.begin(), pieces[piece].texels.end());
    }
    if (!buffer_) {
        glGenBuffers(1, &buffer_);
        glGenTextures(1, &texture_);
    }
    glBindBuffer(GL_TEXTURE_BUFFER, buffer_);
    glBufferData(GL_TEXTURE_BUFFER, GLsizeiptr(texels.size() * sizeof(glm::vec4)), texels.data(), GL_STATIC_DRAW);
    glBindTexture(GL_TEXTURE_BUFFER, texture_);
    glTexBuffer(GL_TEXTURE_BUFFER, GL_RGBA32F, buffer_);
}

void TunnelCuts::release() {
    if (buffer_) glDeleteBuffers(1, &buffer_);
    if (texture_) glDeleteTextures(1, &texture_);
    *this = {};
}
