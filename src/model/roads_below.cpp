#include "model/roads_below.h"

#include <algorithm>

namespace {

constexpr float kPier = 1;      // m from a pier's axis to its side
constexpr float kDepth = 1.5f;  // m that a road lies below the surface of another one that passes over it, at least

void include(Extent& extent, const glm::vec3& p, float room) {
    extent.min = glm::min(extent.min, inPlan(p) - room);
    extent.max = glm::max(extent.max, inPlan(p) + room);
}

// With room for its width, and for a curve that leaves the line between its points.
Extent roughExtent(const Network& map, const Road& road) {
    Extent extent;
    const float room = road.profile.width();
    for (const glm::vec3& p : road.ctrl) include(extent, p, room);
    for (const uint32_t end : {road.a, road.b})
        if (const Node* node = map.node(end)) include(extent, node->pos, room);
    return extent;
}

bool overlap(const Extent& a, const Extent& b) {
    return a.min.x <= b.max.x && a.min.y <= b.max.y && a.max.x >= b.min.x && a.max.y >= b.min.y;
}

}  // namespace

Extent curveExtent(const Curve& curve) {
    Extent extent;
    for (const CurveSample& sample : curve.samples) include(extent, sample.pos, 0);
    return extent;
}

RoadsBelow::RoadsBelow(const Network& map, const Extent& reach, const std::vector<uint32_t>& bridge) {
    for (const Road& road : map.roads) {
        const Extent extent = roughExtent(map, road);
        if (!overlap(extent, reach) || std::find(bridge.begin(), bridge.end(), road.id) != bridge.end()) continue;
        below_.push_back({map.roadCurve(road), road.profile.width() / 2 + kPier, extent});
    }
}

bool RoadsBelow::at(const glm::vec3& surface) const {
    const glm::vec2 place = inPlan(surface);
    return std::any_of(below_.begin(), below_.end(), [&](const Below& road) {
        if (!overlap(road.extent, {place, place})) return false;
        float away;
        const float s = road.curve.closest(surface, &away);
        return away < road.reach && road.curve.at(s).pos.y < surface.y - kDepth;
    });
}
