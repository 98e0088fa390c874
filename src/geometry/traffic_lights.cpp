#include "geometry/traffic_lights.h"

#include <algorithm>

#include "geometry/junction_mesh.h"
#include "geometry/lane_connections.h"

namespace {

uint32_t otherEnd(const Road& road, uint32_t node) { return road.a == node ? road.b : road.a; }

bool arrives(const Road& road, const RoadGeo& built, uint32_t node) {
    const bool atStart = road.a == node;
    const std::vector<float> edges = edgesAt(road.profile, atStart ? built.trimStart : built.curve.length - built.trimEnd);
    for (int i = 0; i < laneCount(road.profile); ++i) {
        const Lane& lane = road.profile.lanes[i];
        if (trafficLane(lane) && lane.dir == (atStart ? -1 : 1) && laneOpen(edges[i + 1] - edges[i])) return true;
    }
    return false;
}

bool namedInPlan(const Node& node, uint32_t road) {
    const auto names = [road](const auto& part) { return std::count(part.roads.begin(), part.roads.end(), road) > 0; };
    const std::vector<SignalGroup>& groups = node.program.groups;
    return std::any_of(node.phases.begin(), node.phases.end(), names) ||
           (node.program.enabled && std::any_of(groups.begin(), groups.end(), names));
}

// Whether the road leads on to another signalled node that is so near that nobody can wait between the two.
bool insideCrossing(const Network& map, const Road& road, const RoadGeo& built, uint32_t node) {
    constexpr float kShortestWait = 12;  // m
    const float length = built.curve.length, trim = road.a == node ? built.trimStart : built.trimEnd;
    if (length > kLongestLink || length - 2 * trim >= kShortestWait) return false;
    const Node* far = map.node(otherEnd(road, node));
    return far && far->control == JunctionControl::Signals && far->isIntersection(map);
}

}  // namespace

bool hasTrafficLight(const Network& map, const GeoCache& geo, const Node& node, uint32_t id) {
    const Road* road = map.road(id);
    const RoadGeo* built = geo.road(id);
    if (!road || !built || !arrives(*road, *built, node.id)) return false;
    return namedInPlan(node, id) || !insideCrossing(map, *road, *built, node.id);
}

std::vector<uint32_t> crossingNodes(const Network& map, const GeoCache& geo, uint32_t node) {
    std::vector<uint32_t> nodes{node};
    for (size_t i = 0; i < nodes.size(); ++i)
        for (const uint32_t id : map.roadsAt(nodes[i])) {
            const Road& road = *map.road(id);
            const RoadGeo* built = geo.road(id);
            const uint32_t far = otherEnd(road, nodes[i]);
            if (!built || std::count(nodes.begin(), nodes.end(), far)) continue;
            if (insideCrossing(map, road, *built, nodes[i]) || insideCrossing(map, road, *built, far)) nodes.push_back(far);
        }
    std::sort(nodes.begin(), nodes.end());
    return nodes;
}

std::vector<SignalPhase> signalPhases(const Network& map, const GeoCache& geo, const Node& node) {
    if (!node.phases.empty()) return node.phases;
    std::vector<SignalPhase> phases;
    for (const uint32_t id : crossingNodes(map, geo, node.id))
        for (const uint32_t road : map.roadsAt(id))
            if (hasTrafficLight(map, geo, *map.node(id), road)) phases.push_back({.roads = {road}});
    return phases;
}
