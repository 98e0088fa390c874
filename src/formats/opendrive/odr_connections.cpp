#include "formats/opendrive/odr_connections.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "model/lane_type.h"

namespace odr {

JunctionText::JunctionText(Run& run, const std::string& name) : id(run.nextJunction++) {
    xml.begin("junction", "id", id, "name", name);
}

void JunctionText::connect(int incoming, const ORoad& connecting, const char* contact,
                           const std::vector<std::pair<int, int>>& lanes) {
    if (lanes.empty()) return;
    xml.begin("connection", "id", connections++, "incomingRoad", incoming, "connectingRoad", connecting.id, "contactPoint",
              contact);
    for (const auto& [from, to] : lanes) xml.leaf("laneLink", "from", from, "to", to);
    xml.end();
}

Port::Port(const ORoad& road, bool atStart, bool leavesRoad)
    : road(road), atStart(atStart), pose(atStart ? road.startPose : road.endPose), turned(atStart == leavesRoad) {
    if (turned) pose = reversed(pose);
}

LaneSpan Port::span(int lane) const {
    const LaneSpan along = laneSpan(road, lane, atStart ? 0 : road.length);
    if (!turned) return along;
    return {-along.right, -along.left, along.rightSlope, along.leftSlope};
}

double Port::centre() const {
    const double t = valueAt(road.laneOffsets, atStart ? 0 : road.length);
    return turned ? -t : t;
}

ORoad innerRoad(Run& run, int junction, const std::string& name, bool lht) {
    ORoad road;
    road.id = run.nextRoad++;
    road.name = name;
    road.junction = junction;
    road.lht = lht;
    road.laneOffsets = {{}};
    road.centerMarks = {{0, Marking::None}};
    return road;
}

namespace {

// A band of neighbouring lanes, listed from the inside out.
struct Band {
    double inner, innerSlope, middle;

    Band(const Port& port, int first, int last, bool lht) {
        const LaneSpan a = port.span(first), b = port.span(last);
        inner = lht ? a.right : a.left;
        innerSlope = lht ? a.rightSlope : a.leftSlope;
        middle = (inner + (lht ? b.left : b.right)) / 2;
    }
};

// Between a lane for everybody and one for bicycles or trams only these get through.
LaneType typeBetween(LaneType from, LaneType to) {
    for (const LaneType type : {from, to})
        if (bikeOrTramLane(type)) return type;
    return LaneType::Driving;
}

// The tangents that make a cubic bend evenly, like an arc.
double evenTangent(const Pose& a, const Pose& b) {
    constexpr double kShortest = 0.5;  // m
    const double turn = std::remainder(b.hdg - a.hdg, 2 * std::numbers::pi), c = std::cos(turn / 4);
    return std::max(std::hypot(b.x - a.x, b.y - a.y) / (c * c), kShortest);
}

}  // namespace

void layAcross(ORoad& road, const Pose& a, const Pose& b) {
    Geom geom = hermite(a, b, evenTangent(a, b));
    geom.length = lengthOf(geom);
    road.length = geom.length;
    road.geoms = {geom};
    road.elevation = {blendPoly(0, geom.length, {a.z, a.slope, b.z, b.slope})};
    if (a.roll != 0 || b.roll != 0) road.superelevation = {blendPoly(0, geom.length, {a.roll, 0, b.roll, 0})};
    road.startPose = a;
    road.endPose = b;
}

Poly widthPoly(double length, Blend width) {
    // A narrow lane that still narrows quickly would have less than no width further on.
    if (length > 0) {
        width.fromSlope = std::max(width.fromSlope, -3 * width.from / length);
        width.toSlope = std::min(width.toSlope, 3 * width.to / length);
    }
    return blendPoly(0, length, width);
}

ORoad connectingRoad(Run& run, int junction, const Port& from, const Port& to, const std::vector<LanePair>& lanes) {
    const bool lht = from.road.lht;
    const Band a(from, lanes.front().from, lanes.back().from, lht), b(to, lanes.front().to, lanes.back().to, lht);

    // The reference line runs in the middle of the lanes. Further away it could bend more sharply than lanes on its inside can
    // follow, and they would run backwards for a moment.
    ORoad road = innerRoad(run, junction, "connection", lht);
    layAcross(road, shifted(from.pose, a.middle), shifted(to.pose, b.middle));
    road.pred = roadLink(from.road, from.contact());
    road.succ = roadLink(to.road, to.contact());
    road.laneOffsets = {blendPoly(0, road.length, {a.inner - a.middle, a.innerSlope, b.inner - b.middle, b.innerSlope})};
    for (const LanePair& pair : lanes) {
        const LaneSpan spanA = from.span(pair.from), spanB = to.span(pair.to);
        std::vector<OLane>& side = lht ? road.left : road.right;
        OLane& lane = side.emplace_back();
        lane.id = lht ? int(side.size()) : -int(side.size());
        lane.type = typeBetween(from.road.lane(pair.from)->type, to.road.lane(pair.to)->type);
        lane.pred = pair.from;
        lane.succ = pair.to;
        lane.marks = {{0, Marking::None}};
        lane.widths = {widthPoly(road.length, {spanA.left - spanA.right, spanA.leftSlope - spanA.rightSlope,
                                               spanB.left - spanB.right, spanB.leftSlope - spanB.rightSlope})};
    }
    return road;
}

namespace {

// Whether a lane beside the reference line would stand still or run backwards on the inside of the bend.
bool tooTight(const ORoad& road) {
    constexpr double kSlowest = 0.1;  // m of lane for each metre of the road
    constexpr int kSteps = 32;
    for (const std::vector<OLane>* side : {&road.left, &road.right})
        for (const OLane& lane : *side)
            for (int i = 0; i <= kSteps; ++i) {
                const double p = double(i) / kSteps;
                const LaneSpan span = laneSpan(road, lane.id, p * road.length);
                if (1 - curvatureAt(road.geoms.front(), p) * (span.left + span.right) / 2 < kSlowest) return true;
            }
    return false;
}

}  // namespace

std::vector<ORoad> connectingRoads(Run& run, int junction, const Port& from, const Port& to, const std::vector<LanePair>& lanes) {
    std::vector<ORoad> roads{connectingRoad(run, junction, from, to, lanes)};
    if (lanes.size() == 1 || !tooTight(roads.front())) return roads;
    run.nextRoad = roads.front().id;
    roads.clear();
    for (const LanePair& pair : lanes) roads.push_back(connectingRoad(run, junction, from, to, {pair}));
    return roads;
}

Link& linkAt(Run& run, const EndRef& end) { return end.atStart ? run.road(end).pred : run.road(end).succ; }
Link junctionLink(int id) { return {"junction", id, ""}; }
Link roadLink(const ORoad& road, const char* contact) { return {"road", road.id, contact}; }

}  // namespace odr
