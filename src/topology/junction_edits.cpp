#include "topology/junction_edits.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "model/plane.h"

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

void paintApproaches(Network& map, uint32_t node, ApproachPaint paint, bool on) {
    const auto set = [&](Road& road, bool& crosswalk, bool& stopLine) {
        (paint == ApproachPaint::Crosswalks ? crosswalk : paint == ApproachPaint::StopLines ? stopLine : road.arrows) = on;
    };
    for (Road& road : map.roads) {
        if (road.a == node) set(road, road.crosswalkA, road.stopLineA);
        if (road.b == node) set(road, road.crosswalkB, road.stopLineB);
    }
}
