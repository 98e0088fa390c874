#include "topology/junction_edits.h"

#include <algorithm>
#include <cstddef>
#include <glm/geometric.hpp>
#include <vector>

#include "model/plane.h"

namespace {

// The curve points of a road, from the node on.
std::vector<glm::vec3> pointsFrom(const Road& road, uint32_t node) {
    std::vector<glm::vec3> points = road.ctrl;
    if (road.a != node) std::reverse(points.begin(), points.end());
    return points;
}

// How many of these points two roads have in common before they part. Between the same two nodes they never do.
ptrdiff_t sharedPoints(const Road& road, const Road& other, uint32_t node) {
    constexpr float kSamePoint = 0.5f;  // m
    if ((road.a == other.a && road.b == other.b) || (road.a == other.b && road.b == other.a)) return 0;
    const std::vector<glm::vec3> points = pointsFrom(road, node), others = pointsFrom(other, node);
    const auto same = [&](const glm::vec3& p, const glm::vec3& q) { return glm::distance(p, q) < kSamePoint; };
    return std::mismatch(points.begin(), points.end(), others.begin(), others.end(), same).first - points.begin();
}

}  // namespace

void detachRoads(Network& map, uint32_t node) {
    constexpr float kBack = 0.3f, kFarthest = 4;  // of the way to the road's next point, and m
    const std::vector<uint32_t> roads = map.roadsAt(node);
    if (roads.size() < 2) return;
    const glm::vec3 pos = map.node(node)->pos;
    for (size_t i = 1; i < roads.size(); ++i) {
        const bool starts = map.road(roads[i])->a == node;
        const std::vector<glm::vec3> points = map.roadPoints(*map.road(roads[i]));
        const glm::vec2 way = inPlan(starts ? points[1] : points[points.size() - 2]) - inPlan(pos);
        const float length = glm::length(way);
        const glm::vec2 back = length > 0.001f ? way / length * std::min(kBack * length, kFarthest) : glm::vec2(3, 0);
        const uint32_t end = map.addNode(pos + glm::vec3(back.x, 0, back.y));
        Road& road = *map.road(roads[i]);
        (starts ? road.a : road.b) = end;
    }
    map.validateSplits();
}

void dropSharedPoints(Network& map, uint32_t node) {
    const std::vector<uint32_t> roads = map.roadsAt(node);
    std::vector<ptrdiff_t> shared(roads.size(), 0);
    for (size_t i = 0; i < roads.size(); ++i)
        for (const uint32_t other : roads)
            if (other != roads[i]) shared[i] = std::max(shared[i], sharedPoints(*map.road(roads[i]), *map.road(other), node));
    for (size_t i = 0; i < roads.size(); ++i) {
        Road& road = *map.road(roads[i]);
        const auto first = road.a == node ? road.ctrl.begin() : road.ctrl.end() - shared[i];
        road.ctrl.erase(first, first + shared[i]);
    }
}

void paintApproaches(Network& map, uint32_t node, ApproachPaint paint, bool on) {
    const auto set = [&](Road& road, bool& crosswalk, bool& stopLine) {
        (paint == ApproachPaint::Crosswalks ? crosswalk : paint == ApproachPaint::StopLines ? stopLine : road.arrows) = on;
    };
    for (Road& road : map.roads) {
        if (road.a == node) set(road, road.crosswalkA, road.stopLineA);
        if (road.b == node) set(road, road.crosswalkB, road.stopLineB);
    }
}
