#include "model/roads_below.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "model/on_road.h"
#include "model/plane.h"
#include "model/road_grid.h"

namespace {

constexpr float kPier = 1;      // m from a pier's axis to its side
constexpr float kDepth = 1.5f;  // m that a road lies below the surface of another one that passes over it, at least

}  // namespace

Extent curveExtent(const Curve& curve) {
    Extent extent;
    for (const CurveSample& sample : curve.samples)
        extent = {glm::min(extent.min, inPlan(sample.pos)), glm::max(extent.max, inPlan(sample.pos))};
    return extent;
}

RoadsBelow::RoadsBelow(const Network& map, const Extent& reach, const std::vector<uint32_t>& bridge) {
    const RoadGrid* shared = sharedRoadGrid(map);
    const std::optional<RoadGrid> own = shared ? std::nullopt : std::optional<RoadGrid>(map);
    const RoadGrid& grid = shared ? *shared : *own;
    for (const uint32_t place : grid.near(reach)) {
        const Road& road = map.roads[place];
        const Extent& extent = grid.extent(place);
        if (!touch(extent, reach) || std::find(bridge.begin(), bridge.end(), road.id) != bridge.end()) continue;
        below_.push_back({map.roadCurve(road), road.profile, extent});
    }
}

bool RoadsBelow::at(const glm::vec3& surface) const {
    const glm::vec2 place = inPlan(surface);
    return std::any_of(below_.begin(), below_.end(), [&](const Below& road) {
        if (!touch(road.extent, {place, place})) return false;
        const std::optional<PlaceOnRoad> under = placeOnRoad(road.curve, road.profile, surface, kPier);
        return under && road.curve.at(under->s).pos.y < surface.y - kDepth;
    });
}
