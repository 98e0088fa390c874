#include "geometry/traffic_lights.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "geometry/junction_mesh.h"

namespace {

bool arrives(const Road& road, const RoadGeo& built, uint32_t node) {
    const bool atStart = road.a == node;
    const std::vector<float> edges = edgesAt(road.profile, atStart ? built.trimStart : built.curve.length - built.trimEnd);
    for (int i = 0; i < laneCount(road.profile); ++i) {
        const Lane& lane = road.profile.lanes[i];
        if (trafficLane(lane) && lane.dir == (atStart ? -1 : 1) && laneOpen(edges[i + 1] - edges[i])) return true;
    }
    return false;
}

bool programNames(const SignalProgram& program, uint32_t road) {
    return std::any_of(program.groups.begin(), program.groups.end(), [road](const SignalGroup& group) {
        return group.kind == SignalGroup::Kind::Vehicles && std::count(group.roads.begin(), group.roads.end(), road) > 0;
    });
}

bool phasesName(const std::vector<SignalPhase>& phases, uint32_t road) {
    return std::any_of(phases.begin(), phases.end(),
                       [road](const SignalPhase& phase) { return std::count(phase.roads.begin(), phase.roads.end(), road) > 0; });
}

// Whether the node waits for its turn in the cycle of its crossing.
bool sharesCycle(const Network& map, uint32_t id) {
    return signalled(map, id) && map.node(id)->phases.empty() && !runsProgram(*map.node(id));
}

// Whether the road leads on to another signalled node that is so near that nobody can wait between the two.
bool insideCrossing(const Network& map, const Road& road, const RoadGeo& built, uint32_t node) {
    constexpr float kShortestWait = 12;  // m
    const float length = built.curve.length, trim = road.a == node ? built.trimStart : built.trimEnd;
    return length <= kLongestLink && length - 2 * trim < kShortestWait && signalled(map, otherEnd(road, node));
}

// One cycle for both ends sees to it that nobody has to.
bool insideCycle(const Network& map, const Road& road, const RoadGeo& built, uint32_t node) {
    return insideCrossing(map, road, built, node) && sharesCycle(map, road.a) && sharesCycle(map, road.b);
}

}  // namespace

bool signalled(const Network& map, uint32_t id) {
    const Node* node = map.node(id);
    return node && node->control == JunctionControl::Signals && node->isIntersection(map);
}

bool runsProgram(const Node& node) {
    const SignalProgram& program = node.program;
    return node.control == JunctionControl::Signals && program.enabled && !program.groups.empty() && !program.stages.empty();
}

bool hasTrafficLight(const Network& map, const GeoCache& geo, const Node& node, uint32_t id) {
    const Road* road = map.road(id);
    const RoadGeo* built = geo.road(id);
    if (!road || !built || !arrives(*road, *built, node.id)) return false;
    if (runsProgram(node)) return programNames(node.program, id);
    if (!node.phases.empty()) return phasesName(node.phases, id) || !insideCrossing(map, *road, *built, node.id);
    return !insideCycle(map, *road, *built, node.id);
}

std::vector<uint32_t> crossingNodes(const Network& map, const GeoCache& geo, uint32_t node) {
    std::vector<uint32_t> nodes{node};
    for (size_t i = 0; i < nodes.size(); ++i)
        for (const uint32_t id : map.roadsAt(nodes[i])) {
            const Road& road = *map.road(id);
            const RoadGeo* built = geo.road(id);
            const uint32_t far = otherEnd(road, nodes[i]);
            if (!built || std::count(nodes.begin(), nodes.end(), far)) continue;
            if (insideCycle(map, road, *built, nodes[i]) || insideCycle(map, road, *built, far)) nodes.push_back(far);
        }
    std::sort(nodes.begin(), nodes.end());
    return nodes;
}

std::vector<SignalPhase> signalPhases(const Network& map, const GeoCache& geo, const Node& node) {
    if (!node.phases.empty()) return node.phases;
    std::vector<SignalPhase> phases;
    std::set<uint32_t> seen;  // a road may have lights at both ends
    for (const uint32_t id : crossingNodes(map, geo, node.id))
        for (const uint32_t road : map.roadsAt(id))
            if (hasTrafficLight(map, geo, *map.node(id), road) && seen.insert(road).second) phases.push_back({.roads = {road}});
    return phases;
}

float cycleOffset(const Network& map, const GeoCache& geo, const Node& node) {
    if (runsProgram(node)) return node.program.offset;
    for (const uint32_t id : crossingNodes(map, geo, node.id))
        if (const float offset = map.node(id)->signalOffset; offset != 0) return offset;
    return 0;
}

double cycleStart(double offset, double cycle) { return cycle > 0 ? std::fmod(cycle - std::fmod(offset, cycle), cycle) : 0; }
