#include "topology/movements.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/trigonometric.hpp>
#include <numbers>

#include "model/country.h"

namespace {

constexpr float kPi = std::numbers::pi_v<float>;
constexpr float kPathLift = 0.05f;                  // m above the surface
const float kStraightWithin = glm::radians(30.0f);  // change of heading
const float kTurnsBackBeyond = glm::radians(155.0f);

float heading(const glm::vec3& dir) { return std::atan2(dir.x, -dir.z); }

uint8_t turnOfAngle(float change) {
    if (std::abs(change) > kTurnsBackBeyond) return kTurnU;
    if (std::abs(change) < kStraightWithin) return kTurnStraight;
    return change > 0 ? kTurnRight : kTurnLeft;
}

float headingChange(const glm::vec3& in, const glm::vec3& out) {
    float change = std::fmod(heading(out) - heading(in) + kPi, 2 * kPi);
    if (change < 0) change += 2 * kPi;
    return change - kPi;
}

glm::vec3 levelDirection(const glm::vec3& dir, float sign) {
    const glm::vec3 level{sign * dir.x, 0, sign * dir.z};
    const float length = glm::length(level);
    return length > 1e-6f ? level / length : glm::vec3{1, 0, 0};
}

void listLanes(const Road& road, RoadEnd& end) {
    struct Place {
        float right;  // of its own driver's view of the road
        int lane;
        bool operator<(const Place& o) const { return right != o.right ? right < o.right : lane < o.lane; }
    };
    std::vector<Place> in, out;
    const std::vector<float> edges = edgesAt(road.profile, end.s);
    const int towardsNode = end.end == 1 ? 1 : -1;
    for (int i = 0; i < laneCount(road.profile); ++i) {
        const Lane& lane = road.profile.lanes[i];
        if (!trafficLane(lane) || !laneOpen(edges[i + 1] - edges[i])) continue;
        const float centre = (edges[i] + edges[i + 1]) / 2;
        const bool inbound = lane.dir == towardsNode;
        const bool withRoad = inbound == (end.end == 1);
        (inbound ? in : out).push_back({withRoad ? centre : -centre, i});
    }
    std::sort(in.begin(), in.end());
    std::sort(out.begin(), out.end());
    for (const Place& place : in) end.inLanes.push_back(place.lane);
    for (const Place& place : out) end.outLanes.push_back(place.lane);
}

// Every kind of turn that some exit of the node offers to traffic from one end.
uint8_t turnsOffered(const Node& node, const std::vector<RoadEnd>& ends, size_t from) {
    uint8_t offered = 0;
    for (size_t to = 0; to < ends.size(); ++to) {
        if (ends[to].outLanes.empty() || !node.allows(ends[from].road, ends[to].road)) continue;
        const uint8_t kind = turnKind(ends[from].dir, -ends[to].dir, to == from);
        if (kind != kTurnU || ends.size() == 1) offered |= kind;
    }
    return offered;
}

// Without a way straight on, half of the lanes turn each way; a middle lane serves both.
void shareBetweenTurns(uint8_t offered, std::vector<uint8_t>& turns) {
    const size_t n = turns.size();
    for (size_t k = 0; k < n; ++k) {
        turns[k] = 0;
        if (k < (n + 1) / 2) turns[k] |= offered & kTurnLeft;
        if (k >= n / 2) turns[k] |= offered & kTurnRight;
    }
}

// The turns of each inbound lane of one end, in the order of its `inLanes`.
std::vector<uint8_t> turnsByLane(const Network& map, const Node& node, const std::vector<RoadEnd>& ends, size_t from) {
    const std::vector<int>& lanes = ends[from].inLanes;
    const size_t n = lanes.size();
    const uint8_t offered = turnsOffered(node, ends, from);
    const bool anyTurn = n == 1 || node.control == JunctionControl::Roundabout;
    const Road& road = *map.road(ends[from].road);

    std::vector<uint8_t> turns(n);
    bool setByHand = false;
    for (size_t k = 0; k < n; ++k) {
        const uint8_t own = road.profile.lanes[lanes[k]].turns;
        uint8_t usual = kTurnStraight;
        if (k == 0)
            usual |= kTurnLeft;
        else if (k + 1 == n)
            usual |= kTurnRight;
        turns[k] = own ? own : anyTurn ? offered : usual & offered;
        setByHand |= own != 0;
    }
    if (!anyTurn && !setByHand && !(offered & kTurnStraight)) shareBetweenTurns(offered, turns);
    return turns;
}

bool isRing(const Node& node, const std::vector<RoadEnd>& ends) {
    return node.control == JunctionControl::Roundabout && ends.size() > 2;
}

std::vector<glm::vec3> pathAcross(const glm::vec3& p0, const glm::vec3& d0, const glm::vec3& p1, const glm::vec3& d1) {
    constexpr int kSteps = 20;
    const float distance = glm::distance(p0, p1);
    float handle = std::max(3.0f, 0.45f * distance);
    if (glm::dot(d0, d1) > -0.7f) handle = std::min(handle, distance);  // only who turns round swings out; others would loop
    const glm::vec3 c0 = p0 + handle * d0, c1 = p1 - handle * d1;
    std::vector<glm::vec3> path;
    path.reserve(kSteps + 1);
    for (int i = 0; i <= kSteps; ++i) {
        const float t = static_cast<float>(i) / kSteps, u = 1 - t;
        path.push_back(u * u * u * p0 + 3 * u * u * t * c0 + 3 * u * t * t * c1 + t * t * t * p1);
    }
    path.back() = p1;
    return path;
}

std::vector<glm::vec3> pathAroundRing(const Node& node, const glm::vec3& p0, const glm::vec3& p1, bool drivesLeft) {
    constexpr int kSteps = 24;
    constexpr float kLeastSweep = 0.2f;  // rad; an exit beside the entry is reached by going round
    const auto angle = [&](const glm::vec3& p) { return std::atan2(-(p.z - node.pos.z), p.x - node.pos.x); };
    const float start = angle(p0);
    float sweep = angle(p1) - start;
    if (drivesLeft)
        while (sweep >= -kLeastSweep) sweep -= 2 * kPi;
    else
        while (sweep <= kLeastSweep) sweep += 2 * kPi;

    const float radius = std::max(4.0f, (node.roundaboutRadius + node.islandRadius + kRingApron) / 2);
    const float height = (p0.y + p1.y) / 2;
    std::vector<glm::vec3> path{p0};
    path.reserve(kSteps + 3);
    for (int i = 0; i <= kSteps; ++i) {
        const float a = start + i * sweep / kSteps;
        path.emplace_back(node.pos.x + radius * std::cos(a), height, node.pos.z - radius * std::sin(a));
    }
    path.push_back(p1);
    return path;
}

// Builds the movements of one node.
struct MoveMaker {
    const Network& map;
    const GeoCache& geo;
    const Node& node;
    const std::vector<RoadEnd>& ends;
    bool ring, drivesLeft;

    LaneMove move(const RoadEnd& from, int fromLane, const RoadEnd& to, int toLane, uint8_t kind, bool legal,
                  bool allowed) const {
        const glm::vec3 p0 = laneEndPoint(map, geo, from, fromLane), p1 = laneEndPoint(map, geo, to, toLane);
        return {from.road, to.road,
                fromLane,  toLane,
                from.end,  to.end,
                kind,      legal,
                allowed,   ring ? pathAroundRing(node, p0, p1, drivesLeft) : pathAcross(p0, from.dir, p1, -to.dir)};
    }

    uint8_t kindOf(const RoadEnd& from, const RoadEnd& to) const {
        return turnKind(from.dir, -to.dir, &from == &to && ends.size() > 1);
    }

    void automatic(const RoadEnd& from, const std::vector<uint8_t>& turns, const RoadEnd& to, bool includeIllegal,
                   std::vector<LaneMove>& moves) const;
    void byHand(std::vector<LaneMove>& moves) const;
};

// The exit lane of the j-th of m lanes that turn the same way: left turns keep left, all others keep right.
int exitLane(uint8_t kind, int j, int m, int exits) {
    if (kind == kTurnLeft || kind == kTurnU) return std::min(j, exits - 1);
    return std::clamp(j + exits - m, 0, exits - 1);
}

void MoveMaker::automatic(const RoadEnd& from, const std::vector<uint8_t>& turns, const RoadEnd& to, bool includeIllegal,
                          std::vector<LaneMove>& moves) const {
    const uint8_t kind = kindOf(from, to);
    const bool allowed = node.allows(from.road, to.road);
    std::vector<int> turning;
    for (size_t k = 0; k < turns.size(); ++k)
        if (turns[k] & kind) turning.push_back(from.inLanes[k]);

    bool legal = allowed;
    if (turning.empty()) {
        if (!includeIllegal || (kind == kTurnU && allowed)) return;
        turning = {kind == kTurnRight ? from.inLanes.back() : from.inLanes.front()};
        legal = false;
    }
    if (!legal && !includeIllegal) return;
    const int m = static_cast<int>(turning.size()), exits = static_cast<int>(to.outLanes.size());
    for (int j = 0; j < m; ++j)
        moves.push_back(move(from, turning[j], to, to.outLanes[exitLane(kind, j, m, exits)], kind, legal, allowed));
}

const RoadEnd* lastEndWith(const std::vector<RoadEnd>& ends, uint32_t road, int lane, std::vector<int> RoadEnd::*lanes) {
    for (auto end = ends.rbegin(); end != ends.rend(); ++end) {
        const std::vector<int>& list = (*end).*lanes;
        if (end->road == road && std::find(list.begin(), list.end(), lane) != list.end()) return &*end;
    }
    return nullptr;
}

void MoveMaker::byHand(std::vector<LaneMove>& moves) const {
    for (const Node::LaneLink& link : node.links) {
        const RoadEnd* from = lastEndWith(ends, link.fromRoad, link.fromLane, &RoadEnd::inLanes);
        const RoadEnd* to = lastEndWith(ends, link.toRoad, link.toLane, &RoadEnd::outLanes);
        if (from && to) moves.push_back(move(*from, link.fromLane, *to, link.toLane, kindOf(*from, *to), true, true));
    }
}

}  // namespace

// The junctions at both ends of a short road, as between a roundabout and the fork before it, can reach into each other.
RoadSpan drivableSpan(const RoadGeo& road) {
    const float s0 = road.trimStart, s1 = road.curve.length - road.trimEnd;
    if (s0 <= s1) return {s0, s1};
    const float meeting = road.curve.length * road.trimStart / (road.trimStart + road.trimEnd);
    return {meeting, meeting};
}

std::vector<RoadEnd> roadEnds(const Network& map, const GeoCache& geo, uint32_t node) {
    return roadEnds(map, geo, node, map.roadsAt(node));
}

std::vector<RoadEnd> roadEnds(const Network& map, const GeoCache& geo, uint32_t node, const std::vector<uint32_t>& roadsAtNode) {
    std::vector<RoadEnd> ends;
    for (const uint32_t id : roadsAtNode) {
        const RoadGeo* entry = geo.road(id);
        const Road* road = map.road(id);
        if (!entry || !road) continue;
        const RoadSpan span = drivableSpan(*entry);
        for (const uint8_t which : {0, 1}) {
            if ((which ? road->b : road->a) != node) continue;
            RoadEnd& end = ends.emplace_back();
            end.road = id;
            end.end = which;
            end.s = which ? span.s1 : span.s0;
            const CurveSample sample = entry->curve.at(end.s);
            end.pos = sample.pos;
            end.dir = levelDirection(sample.dir, which ? 1.0f : -1.0f);
            end.side = sample.side;
            listLanes(*road, end);
        }
    }
    return ends;
}

glm::vec3 laneEndPoint(const Network& map, const GeoCache& geo, const RoadEnd& end, int lane) {
    const RoadGeo* entry = geo.road(end.road);
    const Road* road = map.road(end.road);
    if (!entry || !road) return end.pos;
    const float t = (road->profile.edge(lane, end.s) + road->profile.edge(lane + 1, end.s)) / 2;
    glm::vec3 point = end.pos + t * end.side;
    point.y += road->profile.heightAt(end.s, t) + kPathLift;
    return point;
}

uint8_t turnKind(const glm::vec3& in, const glm::vec3& out, bool sameEnd) {
    return turnOfAngle(sameEnd ? kPi : headingChange(in, out));
}

uint8_t laneTurns(const Network& map, const GeoCache& geo, uint32_t node, uint32_t road, int lane) {
    const Node* at = map.node(node);
    if (!at) return 0;
    const std::vector<RoadEnd> ends = roadEnds(map, geo, node);
    for (size_t i = 0; i < ends.size(); ++i) {
        if (ends[i].road != road) continue;
        const std::vector<int>& lanes = ends[i].inLanes;
        const auto found = std::find(lanes.begin(), lanes.end(), lane);
        if (found != lanes.end()) return turnsByLane(map, *at, ends, i)[found - lanes.begin()];
    }
    return 0;
}

std::vector<LaneMove> nodeMoves(const Network& map, const GeoCache& geo, uint32_t node, bool includeIllegal,
                                bool ignoreManualLinks) {
    const Node* at = map.node(node);
    if (!at || at->split) return {};
    return nodeMoves(map, geo, *at, roadEnds(map, geo, node), includeIllegal, ignoreManualLinks);
}

std::vector<LaneMove> nodeMoves(const Network& map, const GeoCache& geo, const Node& node, const std::vector<RoadEnd>& ends,
                                bool includeIllegal, bool ignoreManualLinks) {
    std::vector<LaneMove> moves;
    if (node.split) return moves;
    const MoveMaker maker{map, geo, node, ends, isRing(node, ends), countryProfile(map.country).drivesLeft};
    if (node.manualLinks && !ignoreManualLinks) {
        maker.byHand(moves);
        return moves;
    }
    for (size_t from = 0; from < ends.size(); ++from) {
        if (ends[from].inLanes.empty()) continue;
        const std::vector<uint8_t> turns = turnsByLane(map, node, ends, from);
        for (const RoadEnd& to : ends)
            if (!to.outLanes.empty()) maker.automatic(ends[from], turns, to, includeIllegal, moves);
    }
    return moves;
}

std::vector<Node::LaneLink> autoLinks(const Network& map, const GeoCache& geo, uint32_t node) {
    std::vector<Node::LaneLink> links;
    for (const LaneMove& move : nodeMoves(map, geo, node, false, true))
        links.push_back({move.fromRoad, move.toRoad, move.fromLane, move.toLane});
    return links;
}
