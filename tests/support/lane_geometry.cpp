#include "support/lane_geometry.h"

#include <cmath>
#include <glm/common.hpp>

GeoCache laneGeometry(const Network& map, float trim) {
    const Network::IndexScope index(map);
    GeoCache geo;
    const auto reach = [&](uint32_t node) { return map.node(node) && map.node(node)->isIntersection(map) ? trim : 0; };
    for (const Road& road : map.roads) {
        RoadGeo& entry = geo.roads[road.id];
        entry.curve = map.roadCurve(road);
        entry.trimStart = reach(road.a);
        entry.trimEnd = reach(road.b);
        entry.boundsMin = glm::vec3(INFINITY);
        entry.boundsMax = glm::vec3(-INFINITY);
        for (const CurveSample& sample : entry.curve.samples) {
            entry.boundsMin = glm::min(entry.boundsMin, sample.pos - road.profile.width());
            entry.boundsMax = glm::max(entry.boundsMax, sample.pos + road.profile.width());
        }
    }
    for (const Node& node : map.nodes)
        if (const float r = reach(node.id); r > 0)
            geo.nodes[node.id].outline = {node.pos + glm::vec3(-r, 0, -r), node.pos + glm::vec3(r, 0, -r),
                                          node.pos + glm::vec3(r, 0, r), node.pos + glm::vec3(-r, 0, r)};
    return geo;
}
