// The hall over a roundabout under ground. The tubes of its approaches open into it.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "geometry/junction_mesh.h"
#include "geometry/polygon_mesh.h"
#include "geometry/tunnel_shape.h"

namespace {

constexpr float kHighest = 6, kLowest = 3.5f;  // m; a lower one would stand in the traffic's way
constexpr float kCover = 0.2f;                 // m of ground above it
constexpr float kColumn = 0.5f;                // m of wall

std::vector<TunnelShape> tubesAt(const Network& map, const RoadItemIndex& items, const std::vector<JunctionEnd>& ends) {
    std::vector<TunnelShape> tubes;
    for (const JunctionEnd& end : ends)
        for (const Tunnel* tunnel : items.on(end.road->id).tunnels) {
            const auto span = tunnelSpan(map, items, *tunnel, end.curve->length);
            if (span && (end.atStart ? span->startOpen : span->endOpen))
                tubes.push_back(tunnelShapeOf(map, *tunnel, *end.road, *end.curve, span->s0, span->s1));
        }
    return tubes;
}

// How high the wall begins above a place on the rim, where tubes open into the hall.
float archOver(const std::vector<TunnelShape>& tubes, const glm::vec3& place, float height) {
    constexpr int kHalvings = 10;
    constexpr float kOverlap = 0.1f;  // m of wall inside the tube, which has corners
    const auto open = [&](float above) {
        return std::ranges::any_of(
            tubes, [&](const TunnelShape& tube) { return insideTube(tube, place + above * kUp, -kTubeMargin - kOverlap); });
    };
    if (!open(0)) return 0;
    float low = 0, high = height;
    for (int i = 0; i < kHalvings; ++i) (open((low + high) / 2) ? low : high) = (low + high) / 2;
    return low;
}

}  // namespace

void buildCavern(const Network& map, const RoadItemIndex& items, const Node& node, const std::vector<JunctionEnd>& ends,
                 const std::vector<glm::vec3>& rim, MeshData& mesh) {
    const float height = std::min(kHighest, map.terrain.heightAt(node.pos.x, node.pos.z) - kCover - node.pos.y);
    const std::vector<TunnelShape> tubes = height < kLowest ? std::vector<TunnelShape>() : tubesAt(map, items, ends);
    if (tubes.empty()) return;

    const float top = node.pos.y + height;
    const uint32_t first = static_cast<uint32_t>(mesh.surfVerts.size());
    int columns = 0;
    const auto add = [&](const glm::vec3& place) {
        const glm::vec2 inwards = inPlan(node.pos - place);
        const glm::vec3 normal = glm::normalize(glm::vec3(inwards.x, 0, inwards.y) + 1e-6f);
        const float foot = std::min(place.y + archOver(tubes, place, top - place.y), top);
        addV(mesh, {place.x, foot, place.z}, normal, kTunnelTint, kMaterialConcrete);
        addV(mesh, {place.x, top, place.z}, normal, kTunnelTint, kMaterialConcrete);
        ++columns;
    };
    for (size_t k = 0; k < rim.size(); ++k) {
        const glm::vec3 &from = rim[k], &to = rim[(k + 1) % rim.size()];
        const int steps = std::clamp(static_cast<int>(std::ceil(glm::distance(from, to) / kColumn)), 1, 100);
        for (int i = 0; i < steps; ++i) add(from + (to - from) * (float(i) / steps));
    }
    add(rim[0]);
    joinStrip(mesh, first, columns - 1);

    std::vector<glm::vec3> ceiling = rim;
    for (glm::vec3& point : ceiling) point.y = top;
    fillOutline(mesh, {node.pos.x, top, node.pos.z}, ceiling, -kUp, kTunnelTint, kMaterialConcrete);
}
