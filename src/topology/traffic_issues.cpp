#include "topology/traffic_issues.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "model/junction_size.h"
#include "model/text.h"
#include "topology/movements.h"

namespace {

std::string name(const RoadEnd& end) { return "road " + std::to_string(end.road); }

using Kind = TrafficIssue::Kind;

struct Finder {
    const Network& map;
    const GeoCache& geo;
    std::vector<TrafficIssue>& issues;

    void check(const Node& node);
    void checkSplit(const Node& node, const std::vector<RoadEnd>& ends);
    void checkDeadEnd(const Node& node, const RoadEnd& end);
    void checkJoint(const Node& node, const RoadEnd& first, const RoadEnd& second);
    void checkLaneCount(const Node& node, const RoadEnd& from, const RoadEnd& to);
    void checkIntersection(const Node& node, const std::vector<RoadEnd>& ends);

    void add(Kind kind, const Node& node, const RoadEnd& end, const glm::vec3& pos, std::string message, int lane = -1) {
        issues.push_back({kind, node.id, end.road, lane, pos, std::move(message)});
    }
    void nowhereToGo(const Node& node, const RoadEnd& end, const RoadEnd& beyond) {
        const char* reason = beyond.inLanes.empty() ? "have no direction." : "run the other way.";
        add(Kind::NoWayOn, node, end, end.pos, "Traffic on " + name(end) + " has nowhere to go here: the lanes beyond " + reason);
    }
};

void Finder::check(const Node& node) {
    const std::vector<RoadEnd> ends = roadEnds(map, geo, node.id);
    if (ends.empty() || ends.size() > kMostArms) return;
    if (node.split)
        checkSplit(node, ends);
    else if (ends.size() == 1)
        checkDeadEnd(node, ends[0]);
    else if (ends.size() == 2 && !node.isIntersection(map))
        checkJoint(node, ends[0], ends[1]);
    else
        checkIntersection(node, ends);
}

void Finder::checkSplit(const Node& node, const std::vector<RoadEnd>& ends) {
    const auto trunk = std::find_if(ends.rbegin(), ends.rend(), [&](const RoadEnd& end) { return end.road == node.trunk; });
    if (trunk == ends.rend()) return;
    size_t arriving = 0, leaving = 0;
    for (const RoadEnd& end : ends) {
        arriving += end.inLanes.size();
        leaving += end.outLanes.size();
    }
    const size_t branchesIn = arriving - trunk->inLanes.size(), branchesOut = leaving - trunk->outLanes.size();
    if (branchesOut == trunk->inLanes.size() && branchesIn == trunk->outLanes.size()) return;
    add(Kind::SplitMismatch, node, *trunk, node.pos,
        counted(arriving, "lane arrives", "lanes arrive") + " at this lane split but " +
            counted(leaving, "carries on", "carry on") + ": lane directions do not match across it.");
}

void Finder::checkDeadEnd(const Node& node, const RoadEnd& end) {
    if (end.inLanes.empty() || !end.outLanes.empty()) return;
    add(Kind::DeadEnd, node, end, end.pos, "One-way into a dead end: traffic on " + name(end) + " has no way out here.");
}

void Finder::checkJoint(const Node& node, const RoadEnd& first, const RoadEnd& second) {
    if (!first.inLanes.empty() && second.outLanes.empty()) {
        if (!second.inLanes.empty() && first.outLanes.empty())
            return add(Kind::HeadOn, node, first, node.pos,
                       name(first) + " and " + name(second) + " meet head-on here: both run into this point.");
        nowhereToGo(node, first, second);
    }
    const bool anyOut = !first.outLanes.empty() || !second.outLanes.empty();
    if (first.inLanes.empty() && second.inLanes.empty() && anyOut)
        return add(Kind::Apart, node, first, node.pos,
                   name(first) + " and " + name(second) + " run away from each other here: nothing drives into them.");
    if (!second.inLanes.empty() && first.outLanes.empty()) nowhereToGo(node, second, first);
    checkLaneCount(node, first, second);
    checkLaneCount(node, second, first);
}

void Finder::checkLaneCount(const Node& node, const RoadEnd& from, const RoadEnd& to) {
    const size_t in = from.inLanes.size(), out = to.outLanes.size();
    if (in == out || in == 0 || out == 0) return;
    add(Kind::LaneCount, node, from, node.pos,
        std::to_string(in) + " lane(s) of " + name(from) + " run into " + std::to_string(out) + " of " + name(to) +
            " with no lane change: end or add a lane before this point.");
}

void Finder::checkIntersection(const Node& node, const std::vector<RoadEnd>& ends) {
    const std::vector<LaneMove> moves = nodeMoves(map, geo, node, ends);
    for (const RoadEnd& end : ends) {
        for (const int lane : end.inLanes) {
            const auto leaves = [&](const LaneMove& move) { return move.fromRoad == end.road && move.fromLane == lane; };
            if (std::any_of(moves.begin(), moves.end(), leaves)) continue;
            add(Kind::NoWayOn, node, end, laneEndPoint(map, geo, end, lane),
                "Lane " + std::to_string(lane + 1) + " of " + name(end) + " has nowhere to go here.", lane);
        }
        const auto enters = [&](const LaneMove& move) { return move.toRoad == end.road; };
        if (!end.outLanes.empty() && std::none_of(moves.begin(), moves.end(), enters))
            add(Kind::Unreachable, node, end, end.pos, "Nothing can drive into " + name(end) + " from this intersection.");
    }
}

}  // namespace

std::vector<TrafficIssue> trafficIssues(const Network& map, const GeoCache& geo, uint32_t node) {
    std::vector<TrafficIssue> issues;
    Finder finder{map, geo, issues};
    if (node) {
        if (const Node* at = map.node(node)) finder.check(*at);
        return issues;
    }
    const Network::IndexScope index(map);
    for (const Node& at : map.nodes) finder.check(at);
    return issues;
}
