#include "formats/opendrive/odr_import_splits.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/trigonometric.hpp>

#include "topology/lane_splits.h"

namespace {

struct RoadEnd {
    size_t road;  // in the map's list
    bool atEnd;
};

// The cross-section at one end of a road, without the lanes that begin or end before it.
Profile openLanes(const OdrMadeRoad& made, bool atEnd) {
    constexpr double kOpen = 1, kNarrow = 0.2;  // m; the latter of shoulders and the like
    const std::vector<double> edges = made.lanes.edges(atEnd ? made.from->length : 0);
    const Profile whole = made.lanes.profile();
    Profile open;
    for (size_t i = 0; i < whole.lanes.size(); ++i) {
        const double width = edges[i] - edges[i + 1];
        if (width < (trafficLane(whole.lanes[i]) ? kOpen : kNarrow)) continue;
        open.lanes.push_back(whole.lanes[i]);
        open.lanes.back().width = float(width);  // `whole` tells that where nothing narrows it
    }
    open.fixup();
    return open;
}

// Tried on a small map, where the node lies at the end of the trunk.
bool splitAtExit(Network& map, std::vector<OdrMadeRoad>& made, uint32_t nodeId, const std::vector<RoadEnd>& ends,
                 const RoadEnd& trunk) {
    const float kStraightOn = std::cos(glm::radians(35.f));
    // The last point of a road before the junction, or one farther on.
    const auto pointOf = [&](const RoadEnd& end, size_t fromEnd) {
        const std::vector<glm::vec3>& line = map.roads[end.road].ctrl;
        return end.atEnd ? line[line.size() - 1 - fromEnd] : line[fromEnd];
    };
    for (const RoadEnd& end : ends)
        if (map.roads[end.road].ctrl.size() < 2) return false;
    const glm::vec3 place = pointOf(trunk, 0), ahead = glm::normalize(place - pointOf(trunk, 1));

    Network trial;
    const uint32_t fork = trial.addNode(place);
    for (const RoadEnd& end : ends) {
        const Road& road = map.roads[end.road];
        const glm::vec3 away = glm::normalize(pointOf(end, 1) - pointOf(end, 0));
        if (end.road != trunk.road && glm::dot(away, ahead) < kStraightOn) return false;
        const uint32_t far = trial.addNode(map.node(end.atEnd ? road.a : road.b)->pos);
        trial.addRoad(end.atEnd ? far : fork, end.atEnd ? fork : far, openLanes(made[end.road], end.atEnd));
        std::vector<glm::vec3>& own = trial.roads.back().ctrl;
        own = road.ctrl;
        if (end.road != trunk.road) continue;
        own.erase(end.atEnd ? own.end() - 1 : own.begin());
        trial.node(fork)->split = true;
        trial.node(fork)->trunk = trial.roads.back().id;
    }
    const auto shift = [](Road& road, bool atEnd) -> float& { return atEnd ? road.offB : road.offA; };
    glm::vec3 dir, side;
    if (!trial.splitFrame(*trial.node(fork), dir, side)) return false;
    for (size_t i = 0; i < ends.size(); ++i) shift(trial.roads[i], ends[i].atEnd) = glm::dot(pointOf(ends[i], 0) - place, side);
    const Road& trialTrunk = *trial.road(trial.node(fork)->trunk);
    const size_t lanes = trialTrunk.profile.lanes.size();
    if (!makeLaneSplit(trial, fork) || trialTrunk.profile.lanes.size() != lanes) return false;

    Node& node = *map.node(nodeId);
    node.pos = place;
    node.split = true;
    node.trunk = map.roads[trunk.road].id;
    for (size_t i = 0; i < ends.size(); ++i) shift(map.roads[ends[i].road], ends[i].atEnd) = shift(trial.roads[i], ends[i].atEnd);
    std::vector<glm::vec3>& own = map.roads[trunk.road].ctrl;
    std::vector<double>& stations = made[trunk.road].stations;
    own.erase(trunk.atEnd ? own.end() - 1 : own.begin());
    stations.erase(trunk.atEnd ? stations.end() - 1 : stations.begin());
    return true;
}

}  // namespace

bool splitAtDirectJunction(Network& map, const std::vector<OdrMadeRoad>& made, uint32_t nodeId) {
    constexpr float kAtNode = 0.05f, kOffAxis = 0.3f;  // m
    Node& node = *map.node(nodeId);
    struct Branch {
        float* shift;
        glm::vec3 away;
    };
    std::vector<Branch> branches;
    uint32_t trunk = 0;
    float widest = 0;
    for (const uint32_t id : map.roadsAt(nodeId)) {
        Road& road = *map.road(id);
        const OdrMadeRoad& own = made[&road - map.roads.data()];
        if (road.a == road.b) continue;
        for (const bool atEnd : {false, true}) {
            if ((atEnd ? road.b : road.a) != nodeId) continue;
            const glm::vec3 away = linePoint(own, atEnd ? own.from->length : 0) - node.pos;
            branches.push_back({atEnd ? &road.offB : &road.offA, away});
            if (glm::length(away) > kAtNode || road.profile.width() <= widest) continue;
            trunk = road.id;
            widest = road.profile.width();
        }
    }
    node.split = true;
    node.trunk = trunk;
    glm::vec3 ahead, side;
    const bool inLine = map.splitFrame(node, ahead, side) &&
                        std::all_of(branches.begin(), branches.end(),
                                    [&](const Branch& each) { return std::abs(glm::dot(each.away, ahead)) < kOffAxis; });
    for (const Branch& each : branches) *each.shift = inLine ? glm::dot(each.away, side) : 0;
    node.split = inLine;
    node.trunk = inLine ? trunk : 0;
    return true;  // it may yet become one
}

bool splitAtExit(Network& map, std::vector<OdrMadeRoad>& made, uint32_t nodeId, const std::vector<LinkedRoads>& connections) {
    std::vector<RoadEnd> ends;
    for (const uint32_t id : map.roadsAt(nodeId)) {
        const size_t road = map.road(id) - map.roads.data();
        if (map.roads[road].a == map.roads[road].b || ends.size() == 3) return false;
        ends.push_back({road, map.roads[road].b == nodeId});
    }
    return ends.size() == 3 && std::any_of(ends.begin(), ends.end(), [&](const RoadEnd& trunk) {
               const std::string& id = made[trunk.road].from->id;
               const bool all = std::all_of(connections.begin(), connections.end(),
                                            [&](const LinkedRoads& each) { return each.first == id || each.second == id; });
               return all && splitAtExit(map, made, nodeId, ends, trunk);
           });
}
