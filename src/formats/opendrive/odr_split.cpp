// A road that divides in two, or two that run together: every branch hangs on the trunk's lanes beside which it lies.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <optional>

#include "formats/opendrive/odr_connections.h"
#include "formats/opendrive/odr_junctions.h"
#include "formats/opendrive/odr_vocabulary.h"
#include "model/lane_type.h"

namespace odr {
namespace {

// Where the lanes of a map road lie at the node, along the split's side axis. NaN for those that have narrowed to nothing.
std::vector<float> laneCentres(const Run& run, const Node& node, const ORoad& road, bool atStart, const glm::vec3& side) {
    const Profile& profile = run.map.road(road.mapRoad)->profile;
    const Curve& curve = run.cache.road(road.mapRoad)->curve;
    const CurveSample frame = curve.at(atStart ? 0 : curve.length);
    constexpr float kNoWidth = 0.01f;  // m
    std::vector<float> edges, centres;
    edgesAt(profile, frame.s, edges);
    for (size_t i = 0; i < profile.lanes.size(); ++i) {
        const glm::vec3 centre = frame.pos + frame.side * ((edges[i] + edges[i + 1]) / 2);
        centres.push_back(edges[i + 1] - edges[i] > kNoWidth ? glm::dot(centre - node.pos, side) : NAN);
    }
    return centres;
}

// A branch with the lanes of the trunk that its own continue, by lane id; 0 = none.
struct Branch {
    const ORoad& trunk;
    const ORoad& road;
    bool trunkAtStart, atStart;
    std::vector<int> trunkLanes;

    int trunkLane(int lane) const {
        const auto found = std::find(road.laneIds.begin(), road.laneIds.end(), lane);
        return found == road.laneIds.end() ? 0 : trunkLanes[found - road.laneIds.begin()];
    }

    // Traffic keeps its way: what leaves the one enters the other. Where a vehicles' lane ends, none goes on along the sidewalk.
    bool sameWay(const OLane& own, const OLane& other) const {
        if (vehicleLane(own.type) != vehicleLane(other.type)) return false;
        const int onward = trunkAtStart == atStart ? -1 : 1;
        return own.dir == 0 || other.dir == 0 || own.dir == onward * other.dir;
    }
};

std::vector<int> lanesBeside(const Branch& branch, const std::vector<float>& own, const std::vector<float>& trunk) {
    constexpr float kBeside = 1.5f;  // m
    std::vector<int> lanes(own.size(), 0);
    for (size_t i = 0; i < own.size(); ++i) {
        float nearest = kBeside;
        for (size_t k = 0; k < trunk.size(); ++k) {
            const int id = branch.trunk.laneIds[k];
            if (!(std::abs(trunk[k] - own[i]) < nearest)) continue;
            if (!branch.sameWay(*branch.road.lane(branch.road.laneIds[i]), *branch.trunk.lane(id))) continue;
            nearest = std::abs(trunk[k] - own[i]);
            lanes[i] = id;
        }
    }
    return lanes;
}

// Where the branch's lane 0 has to lie on the trunk, so that the lanes meet. `node` looks along the branch.
std::optional<double> centreOnTrunk(const Branch& branch, const Port& node, const Port& far) {
    for (const std::vector<OLane>* side : {&branch.road.right, &branch.road.left})
        for (const OLane& lane : *side) {
            const int trunkLane = branch.trunkLane(lane.id);
            if (!trunkLane) continue;
            const LaneSpan there = node.span(trunkLane), here = far.span(lane.id);
            return lane.id < 0 ? there.left - (here.left - far.centre()) : there.right - (here.right - far.centre());
        }
    return std::nullopt;
}

OLane splitLane(const Branch& branch, const OLane& own, const Port& node, const Port& far, double length) {
    OLane lane = own;
    const auto width = [](const LaneSpan& span) { return span.left - span.right; };
    const auto slope = [](const LaneSpan& span) { return span.leftSlope - span.rightSlope; };
    const int trunkLane = branch.trunkLane(own.id);
    const LaneSpan here = far.span(own.id), there = trunkLane ? node.span(trunkLane) : LaneSpan{here.left, here.right};
    lane.widths = {widthPoly(length, branch.atStart ? Blend{width(there), slope(there), width(here), slope(here)}
                                                    : Blend{width(here), slope(here), width(there), slope(there)})};
    lane.marks = {{0, branch.atStart ? own.marks.front().second : own.marks.back().second}};
    lane.pred = !trunkLane ? 0 : branch.atStart ? trunkLane : own.id;
    lane.succ = !trunkLane ? 0 : branch.atStart ? own.id : trunkLane;
    return lane;
}

// Unlinks the lanes that lie side by side on the branch but not on the trunk, and returns them.
std::vector<int> looseLanes(const Port& node, double onTrunk, bool atStart, ORoad& road) {
    constexpr double kMeets = 0.02;  // m
    std::vector<int> loose;
    for (const auto side : {&ORoad::left, &ORoad::right})
        for (OLane& lane : road.*side) {
            const int trunkLane = atStart ? lane.pred : lane.succ;
            if (!trunkLane) continue;
            const LaneSpan own = laneSpan(road, lane.id, atStart ? 0 : road.length), there = node.span(trunkLane);
            if (std::abs(own.left + onTrunk - there.left) < kMeets) continue;
            lane.pred = lane.succ = 0;
            loose.push_back(lane.id);
        }
    return loose;
}

// A road for one lane between trunk and branch.
ORoad looseRoad(Run& run, JunctionText& text, const Branch& branch, int lane) {
    const bool fromTrunk = (branch.road.lane(lane)->dir > 0) == branch.atStart;
    const int trunkLane = branch.trunkLane(lane);
    const Port trunk(branch.trunk, branch.trunkAtStart, fromTrunk), own(branch.road, branch.atStart, !fromTrunk);
    const LanePair lanes = fromTrunk ? LanePair{trunkLane, lane} : LanePair{lane, trunkLane};
    const Port &from = fromTrunk ? trunk : own, &to = fromTrunk ? own : trunk;
    ORoad road = connectingRoad(run, text.id, from, to, {lanes});
    text.connect(from.road.id, road, "start", {{lanes.from, road.lht ? 1 : -1}});
    return road;
}

// The stretch between the node and the branch, which keeps the branch's direction and lanes.
void addSplitRoads(Run& run, JunctionText& text, const Branch& branch, std::vector<ORoad>& connecting) {
    const Port node(branch.trunk, branch.trunkAtStart, branch.atStart), far(branch.road, branch.atStart, !branch.atStart);
    const double onTrunk = centreOnTrunk(branch, node, far).value_or(node.centre());
    const Pose atNode = shifted(node.pose, onTrunk), atBranch = shifted(far.pose, far.centre());
    const Pose &a = branch.atStart ? atNode : atBranch, &b = branch.atStart ? atBranch : atNode;

    ORoad road = innerRoad(run, text.id, "lane split connection", branch.road.lht);
    layAcross(road, a, b);
    const Link trunk = roadLink(branch.trunk, node.contact()), own = roadLink(branch.road, far.contact());
    road.pred = branch.atStart ? trunk : own;
    road.succ = branch.atStart ? own : trunk;
    const auto& marks = branch.road.centerMarks;
    road.centerMarks = {{0, branch.atStart ? marks.front().second : marks.back().second}};

    for (const auto side : {&ORoad::left, &ORoad::right})
        for (const OLane& lane : branch.road.*side) (road.*side).push_back(splitLane(branch, lane, node, far, road.length));
    const std::vector<int> loose = looseLanes(node, onTrunk, branch.atStart, road);

    std::vector<std::pair<int, int>> along, against;
    for (const std::vector<OLane>* side : {&road.left, &road.right})
        for (const OLane& lane : *side) {
            if (lane.pred && lane.dir > 0) along.push_back({lane.pred, lane.id});
            if (lane.pred && lane.dir < 0) against.push_back({lane.succ, lane.id});
        }
    text.connect(road.pred.elementId, road, "start", along);
    text.connect(road.succ.elementId, road, "end", against);
    connecting.push_back(std::move(road));
    for (const int lane : loose)
        if (branch.road.lane(lane)->dir != 0) connecting.push_back(looseRoad(run, text, branch, lane));
}

}  // namespace

void writeSplit(Run& run, const Node& node, const std::vector<EndRef>& ends) {
    const EndRef* trunkEnd = endOf(run, ends, node.trunk);
    glm::vec3 dir, side;
    if (!trunkEnd || !run.map.splitFrame(node, dir, side)) return;

    JunctionText text(run, kSplitName + std::to_string(node.id));
    const ORoad& trunk = run.road(*trunkEnd);
    const std::vector<float> trunkCentres = laneCentres(run, node, trunk, trunkEnd->atStart, side);
    std::vector<ORoad> connecting;
    for (const EndRef& end : ends) {
        if (&end == trunkEnd) continue;
        Branch branch{trunk, run.road(end), trunkEnd->atStart, end.atStart, {}};
        branch.trunkLanes = lanesBeside(branch, laneCentres(run, node, branch.road, end.atStart, side), trunkCentres);
        addSplitRoads(run, text, branch, connecting);
    }
    if (!text.connections) return;  // such as between footpaths; a junction must connect something
    for (const EndRef& end : ends) linkAt(run, end) = junctionLink(text.id);
    text.xml.end();
    run.junctions.push_back(std::move(text.xml.text));
    run.stats.connectingRoads += int(connecting.size());
    std::move(connecting.begin(), connecting.end(), std::back_inserter(run.roads));
}

}  // namespace odr
