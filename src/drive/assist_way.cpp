#include "drive/assist_way.h"

#include <algorithm>
#include <glm/geometric.hpp>
#include <utility>

#include "model/plane.h"
#include "scenario/lane_room.h"

namespace {

constexpr float kStep = 2;  // m between points

// Whether a way through a junction ever leads far from where it began to.
bool turnsOff(const std::vector<glm::vec3>& path) {
    constexpr float kStraight = 0.87f;  // cosine
    for (size_t i = 2; i < path.size(); ++i) {
        const glm::vec2 first = inPlan(path[1] - path[0]), here = inPlan(path[i] - path[i - 1]);
        if (glm::dot(first, here) < kStraight * glm::length(first) * glm::length(here)) return true;
    }
    return false;
}

struct Builder {
    const Network& map;
    const LaneRouter& router;
    AssistWay way{};

    void add(AssistPoint point) {
        if (!way.points.empty()) point.at = way.length() + glm::distance(way.points.back().pos, point.pos);
        way.points.push_back(point);
    }

    void addLeg(const RouteLeg& leg, int number) {
        const Road* road = map.road(leg.way.road);
        const bool known = road && leg.way.lane >= 0 && leg.way.lane < laneCount(road->profile);
        const float limit = known ? road->profile.lanes[leg.way.lane].speed : 0;
        const bool turns = turnsOff(leg.path);
        for (const glm::vec3& p : leg.path)
            add({.pos = p, .limit = limit, .leg = number, .junction = leg.node, .turnsOff = turns});

        // A lane change goes over on a diagonal.
        constexpr float kLongestDiagonal = 30;  // m
        float s0 = leg.s0;
        if (leg.laneChange) s0 += leg.way.dir * std::min(std::abs(leg.s1 - leg.s0) / 2, kLongestDiagonal);
        const std::vector<glm::vec3> points = router.lanePoints(leg.way, s0, leg.s1, kStep, 0);
        for (size_t i = 0; i < points.size(); ++i) {
            const float s = s0 + (leg.s1 - s0) * float(i) / float(std::max<size_t>(points.size() - 1, 1));
            const float width = router.laneWidth(leg.way.road, leg.way.lane, s);
            add({.pos = points[i],
                 .limit = limit,
                 .halfWidth = std::max(width / 2, 0.5f),
                 .left = lanesBeside(leg.way, -leg.way.dir, s),
                 .right = lanesBeside(leg.way, leg.way.dir, s),
                 .leg = number,
                 .road = leg.way.road});
        }
    }

    void markUTurn(size_t start, bool sameRoad) {
        constexpr size_t kBefore = 30, kAfter = 50;  // points
        for (size_t i = start - std::min(start, kBefore); i < std::min(start + kAfter, way.points.size()); ++i) {
            way.points[i].nearUTurn = true;
            way.points[i].turnsRound |= sameRoad;
        }
    }

    float lanesBeside(const LaneWay& way, int side, float s) const {
        const Road* road = map.road(way.road);
        float width = 0;
        for (int lane = way.lane + side; road && lane >= 0 && lane < laneCount(road->profile); lane += side) {
            if (!trafficLane(road->profile.lanes[lane])) break;
            width += road->profile.laneWidthAt(lane, s);
        }
        return width;
    }
};

// No car follows the middle of its lane round a hairpin: it swings out before, cuts across the lanes inside and swings out again.
struct Hairpin {
    std::vector<AssistPoint>& points;
    size_t from, to;  // that may move
    std::vector<glm::vec2> middle{}, right{};
    std::vector<float> aside{};  // m to the right of the lane's middle

    Hairpin(std::vector<AssistPoint>& points, size_t from, size_t to) : points(points), from(from), to(to) {
        for (size_t i = from - 2; i <= to + 2; ++i) {
            const glm::vec2 along = glm::normalize(inPlan(points[i + 1].pos - points[i - 1].pos) + 1e-6f);
            middle.push_back(inPlan(points[i].pos));
            right.push_back({-along.y, along.x});
            aside.push_back(0);
        }
    }
    glm::vec2 at(size_t i) const { return middle[i] + aside[i] * right[i]; }
    // Like a spring steel between the edges of the lanes.
    void straighten() {
        constexpr float kStiffness = 0.1f;
        for (size_t i = 2; i + 2 < middle.size(); ++i) {
            const glm::vec2 bent = at(i - 2) - 4.f * at(i - 1) + 6.f * at(i) - 4.f * at(i + 1) + at(i + 2);
            const AssistPoint& point = points[from + i - 2];
            aside[i] = std::clamp(aside[i] - kStiffness * glm::dot(bent, right[i]), -point.left, point.right);
        }
    }
    void apply() {
        for (size_t i = 2; i + 2 < middle.size(); ++i) {
            points[from + i - 2].pos.x = at(i).x;
            points[from + i - 2].pos.z = at(i).y;
        }
    }
};

void widenHairpins(std::vector<AssistPoint>& points) {
    constexpr float kTightest = 6;                              // m, radius that a car gets round with ease
    constexpr size_t kAround = 8, kRounds = 200, kAnchors = 3;  // points
    const auto movable = [&](size_t i) {
        return i >= kAnchors && i + kAnchors < points.size() && points[i].road && !points[i].nearUTurn;
    };
    const auto tight = [&](size_t i) {
        const glm::vec2 in = inPlan(points[i].pos - points[i - 1].pos), out = inPlan(points[i + 1].pos - points[i].pos);
        // The radius of the circle through all three: they need not be evenly spaced.
        return glm::length(in) * glm::length(out) * glm::length(in + out) < 2 * kTightest * std::abs(cross(in, out));
    };
    for (size_t i = 0; i < points.size(); ++i) {
        if (!movable(i) || !tight(i)) continue;
        size_t from = i, to = i;
        while (i - from < kAround && movable(from - 1)) --from;
        for (size_t last = i; to - last < kAround && movable(to + 1);)
            if (tight(++to)) last = to;
        Hairpin hairpin(points, from, to);
        for (size_t round = 0; round < kRounds; ++round) hairpin.straighten();
        hairpin.apply();
        i = to;
    }
    for (size_t i = 1; i < points.size(); ++i) points[i].at = points[i - 1].at + glm::distance(points[i - 1].pos, points[i].pos);
}

// The speed that takes so many m/s^2 sideways: fewer when fast.
float speedInBend(float curvature, float whenSlow, float whenFast) {
    constexpr float kSlow = 13.9f, kFast = 27.8f;  // m/s
    const float speed = std::sqrt(whenSlow / curvature);
    const float fast = std::clamp((speed - kSlow) / (kFast - kSlow), 0.f, 1.f);
    return std::sqrt((whenSlow + fast * (whenFast - whenSlow)) / curvature);
}

// The car slides off a level road at 13 m/s^2 in tight bends and at 10 in wide ones, and sooner where it has to correct its way.
float gripSpeed(float curvature) { return speedInBend(curvature, 7.5f, 6); }

// Whether the way leads through a junction or into another lane, whatever the road does there.
bool leavesLane(const AssistPoint& from, const AssistPoint& to) {
    return from.junction || to.junction || (from.leg != to.leg && from.road == to.road);
}

// How sharply a way turns at a point, measured over an arm to either side that ends at these points.
struct Bend {
    size_t from, to;
    float curvature = 0;
};

Bend bendAt(const std::vector<AssistPoint>& points, size_t i, float arm) {
    constexpr float kShortestArm = 1;  // m
    Bend bend{i, i};
    while (bend.from > 0 && points[i].at - points[bend.from].at < arm) --bend.from;
    while (bend.to + 1 < points.size() && points[bend.to].at - points[i].at < arm) ++bend.to;
    const glm::vec2 in = inPlan(points[i].pos - points[bend.from].pos), out = inPlan(points[bend.to].pos - points[i].pos);
    const float lengthIn = glm::length(in), lengthOut = glm::length(out);
    if (lengthIn > kShortestArm && lengthOut > kShortestArm)
        bend.curvature = std::abs(turnAngle(in, out)) / ((lengthIn + lengthOut) / 2);
    return bend;
}

void measureBends(std::vector<AssistPoint>& points) {
    constexpr float kArm = 6;
    // The line of a wide bend has straight pieces up to 12 m long: from nearby, the corner between two looks like a tight bend.
    constexpr float kWideArm = 12, kWide = 1 / 140.f;  // m, 1/m
    constexpr float kStraight = 2e-4f;                 // 1/m; the car is never too fast for it
    for (size_t i = 0; i + 1 < points.size(); ++i) {
        Bend bend = bendAt(points, i, kArm);
        if (bend.curvature < kWide) bend = bendAt(points, i, kWideArm);
        if (bend.curvature <= kStraight) continue;
        points[i].bendSpeed = comfortableSpeed(bend.curvature);
        points[i].gripSpeed = gripSpeed(bend.curvature);
        const auto end = points.begin() + bend.to + 1;
        points[i].turning = std::adjacent_find(points.begin() + bend.from, end, leavesLane) != end;
    }
}

// Whether a way through a junction leads back to where it came from: a car cannot turn that tightly.
bool turnsBack(const std::vector<glm::vec3>& path) {
    constexpr float kBack = -0.5f;  // cosine
    if (path.size() < 3) return false;
    const glm::vec2 in = inPlan(path[1] - path[0]), out = inPlan(path.back() - path[path.size() - 2]);
    return glm::dot(in, out) < kBack * glm::length(in) * glm::length(out);
}

// Where a road ends, a car turns round before the end: beyond it may be a wall, or the edge of the map. `way` leads back.
void turnEarlier(const LaneRouter& router, RouteLeg& before, RouteLeg& way) {
    constexpr float kBeforeEnd = 10;  // m
    const float early = std::min({kBeforeEnd, std::abs(before.s1 - before.s0), std::abs(way.s1 - way.s0)});
    const float turn = before.s1 - before.way.dir * early;
    const glm::vec3 back = router.lanePoints(before.way, turn, turn, 1, 0).front() -
                           router.lanePoints(before.way, before.s1, before.s1, 1, 0).front();
    for (glm::vec3& point : way.path) point += back;
    before.s1 = way.s0 = turn;
}

// Where a lane ends before its road does, the driver moves over to the one beside it that goes on furthest. `legs` gets what lies
// before the last change.
void leaveEndingLanes(const Profile& profile, RouteLeg& leg, std::vector<RouteLeg>& legs) {
    constexpr float kEarly = 60;  // m before the lane gets too narrow
    const int dir = leg.way.dir;
    const auto endOf = [&](int lane, float s) {  // m from the leg's start
        return std::abs(s - leg.s0) + openAhead(profile, lane, s, dir, std::abs(leg.s1 - s));
    };
    for (;;) {
        float furthest = endOf(leg.way.lane, leg.s0);
        if (furthest >= std::abs(leg.s1 - leg.s0)) return;
        const float s = leg.s0 + dir * std::max(furthest - kEarly, 0.f);
        int better = -1;
        for (const int side : {-1, 1}) {
            const int beside = openLaneBeside(profile, leg.way.lane, side, s);
            if (beside < 0 || endOf(beside, s) <= furthest) continue;
            furthest = endOf(beside, s);
            better = beside;
        }
        if (better < 0) return;
        const float end = std::exchange(leg.s1, s);
        legs.push_back(leg);
        leg = {.way = {leg.way.road, better, dir}, .s0 = s, .s1 = end, .path = {}, .laneChange = true};
    }
}

}  // namespace

float comfortableSpeed(float curvature) { return speedInBend(curvature, 2.5f, 1.8f); }

AssistWay assistWay(const Network& map, const LaneRouter& router, std::vector<RouteLeg> legs) {
    Builder builder{map, router};
    std::vector<std::pair<size_t, bool>> uTurns;  // first point, and whether it leads back along the same road
    const auto leadsBack = [&](size_t i) { return i > 0 && legs[i].way.road == legs[i - 1].way.road && turnsBack(legs[i].path); };
    for (size_t i = 1; i < legs.size(); ++i)
        if (leadsBack(i) && map.degree(legs[i].node) == 1) turnEarlier(router, legs[i - 1], legs[i]);
    for (size_t i = 0; i < legs.size(); ++i) {
        if (turnsBack(legs[i].path)) uTurns.push_back({builder.way.points.size(), leadsBack(i)});
        builder.addLeg(legs[i], static_cast<int>(i));
        builder.way.lanes.push_back(legs[i].way);
    }
    for (const auto& [start, sameRoad] : uTurns) builder.markUTurn(start, sameRoad);
    widenHairpins(builder.way.points);
    measureBends(builder.way.points);
    builder.way.stopAtEnd = true;
    return builder.way;
}

AssistWay straightOn(const Network& map, const LaneRouter& router, const RouteLeg& first, float length) {
    constexpr int kMostLanes = 40;
    std::vector<RouteLeg> legs;
    RouteLeg leg = first;
    float covered = 0;
    bool deadEnd = false;
    while (covered < length && legs.size() < kMostLanes) {
        float low = 0, high = 0;
        if (!router.span(leg.way.road, low, high)) break;
        const bool forward = leg.way.dir > 0;
        if (!legs.empty()) leg.s0 = forward ? low : high;
        leg.s1 = forward ? high : low;
        covered += std::abs(leg.s1 - leg.s0);
        leaveEndingLanes(map.road(leg.way.road)->profile, leg, legs);
        legs.push_back(leg);

        const std::vector<LaneNext> ways = router.next(leg.way);
        deadEnd = ways.empty();
        if (deadEnd) break;
        const auto straight =
            std::find_if(ways.rbegin(), ways.rend(), [](const LaneNext& way) { return way.kind == kTurnStraight; });
        const LaneNext& on = straight == ways.rend() ? ways.front() : *straight;
        leg = {.way = on.way, .path = on.path, .kind = on.kind, .node = on.node};
    }
    AssistWay way = assistWay(map, router, legs);
    way.stopAtEnd = deadEnd;
    return way;
}

AssistWay wayThrough(const Network& map, const LaneRouter& router, uint32_t junction, const CarPose& car, float length) {
    const LaneMove* followed = nullptr;
    size_t nearest = 0;
    float least = INFINITY;
    for (const LaneMove& move : router.moves(junction)) {
        if (!trafficLane(map.road(move.fromRoad)->profile.lanes[move.fromLane])) continue;  // a bicycle's
        for (size_t i = 0; i + 1 < move.path.size(); ++i) {
            const float away = glm::distance(inPlan(move.path[i]), car.plan());
            if (away >= least || glm::dot(inPlan(move.path[i + 1] - move.path[i]), car.forward()) <= 0) continue;
            least = away;
            followed = &move;
            nearest = i;
        }
    }
    if (!followed) return {};
    RouteLeg leg;
    leg.way = {followed->toRoad, followed->toLane, followed->toEnd == 1 ? -1 : 1};
    leg.path = {followed->path.begin() + nearest, followed->path.end()};
    leg.kind = followed->kind;
    leg.node = junction;
    float low = 0, high = 0;
    router.span(leg.way.road, low, high);
    leg.s0 = leg.way.dir > 0 ? low : high;
    return straightOn(map, router, leg, length);
}

size_t nearestPoint(const AssistWay& way, const glm::vec3& ground, size_t last) {
    constexpr size_t kBehind = 5, kWindow = 45;  // points
    const size_t from = std::min(last - std::min(last, kBehind), way.points.size());
    size_t best = std::min(last, way.points.empty() ? 0 : way.points.size() - 1);
    float least = INFINITY;
    for (size_t i = from; i < std::min(from + kWindow, way.points.size()); ++i) {
        const glm::vec3 away = way.points[i].pos - ground;
        const float distance = glm::length(inPlan(away)) + 2 * std::abs(away.y);
        if (distance >= least) continue;
        least = distance;
        best = i;
    }
    return best;
}

WayDistance distanceToWay(const AssistWay& way, const glm::vec3& ground, size_t nearest) {
    constexpr size_t kBehind = 5, kAhead = 35;  // segments
    WayDistance best;
    for (size_t i = nearest - std::min(nearest, kBehind); i + 1 < std::min(nearest + kAhead, way.points.size()); ++i) {
        const float distance =
            nearestOnSegment(inPlan(way.points[i].pos), inPlan(way.points[i + 1].pos), inPlan(ground)).distance;
        if (distance < best.distance) best = {distance, i};
    }
    return best;
}

LaneFix locateOnWay(const LaneRouter& router, const AssistWay& way, size_t nearest, const glm::vec3& ground,
                    const glm::vec3& heading) {
    LaneFix fix;
    if (const WayDistance off = distanceToWay(way, ground, nearest); off.distance < kOnWay) {
        const AssistPoint& here = way.points[off.segment];
        if (std::abs(here.pos.y - ground.y) < kOnWay) {
            if (here.junction) {
                fix.node = here.junction;
                return fix;
            }
            if (router.locateOn(here.road, ground, heading, fix)) return fix;
        }
    }
    router.locate(ground, heading, fix);
    return fix;
}
