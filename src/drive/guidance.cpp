#include "drive/guidance.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/gtc/constants.hpp>
#include <set>

#include "model/country.h"
#include "model/plane.h"

namespace {

using Kind = GuideBand::Kind;

constexpr float kLift = 0.06f;  // m above the road
constexpr float kStep = 2;      // m between points

void lift(std::vector<glm::vec3>& points) {
    for (glm::vec3& p : points) p.y += kLift;
}

struct BandMaker {
    const LaneRouter& router;
    const World& world;
    std::vector<GuideBand> bands{};

    // A way through a junction runs straight up or down, and the surface may not.
    glm::vec3 onSurface(glm::vec3 p) const {
        if (const auto surface = world.surface(inPlan(p), p.y)) p.y = std::max(p.y, surface->height);
        return p;
    }

    void add(GuideBand band) {
        if (band.points.size() > 1) bands.push_back(std::move(band));
    }

    // A lane between two stations, `margin` narrower on both sides.
    void addLane(Kind kind, const LaneWay& way, float from, float to, float margin = 0.15f, float step = kStep) {
        GuideBand band{kind, router.lanePoints(way, from, to, step, kLift), {}};
        const float last = std::max<float>(1, band.points.size() - 1);
        for (size_t i = 0; i < band.points.size(); ++i) {
            const float width = router.laneWidth(way.road, way.lane, from + (to - from) * i / last);
            band.halfWidths.push_back(std::max(width / 2 - margin, 0.4f));
        }
        add(std::move(band));
    }

    // A way on from the end of a lane, without the points that lie behind the car.
    void addNext(Kind kind, const LaneNext& next, float length, size_t passed = 0) {
        constexpr float kHalfWidth = 1.45f;  // m
        float s0 = 0, s1 = 0;
        if (!router.span(next.way.road, s0, s1)) return;
        GuideBand band{kind, {}, {}};
        for (size_t i = passed; i < next.path.size(); ++i) band.points.push_back(onSurface(next.path[i]));
        lift(band.points);
        const float start = next.way.dir > 0 ? s0 : s1, end = std::clamp(start + next.way.dir * length, s0, s1);
        const std::vector<glm::vec3> lane = router.lanePoints(next.way, start, end, kStep, kLift);
        band.points.insert(band.points.end(), lane.begin(), lane.end());
        band.halfWidths.assign(band.points.size(), kHalfWidth);
        add(std::move(band));
    }

    void addRoute(const Navigation& navigation) {
        constexpr float kShown = 320, kHalfWidth = 1.55f;  // m
        const std::vector<AssistPoint>& points = navigation.way().points;
        GuideBand band{Kind::Route, {}, {}};
        for (size_t i = navigation.nearest() + 1; i < points.size(); ++i) {
            if (points[i].at - points[navigation.nearest()].at > kShown) break;
            band.points.push_back(points[i].junction ? onSurface(points[i].pos) : points[i].pos);
        }
        lift(band.points);
        band.halfWidths.assign(band.points.size(), kHalfWidth);
        add(std::move(band));
    }
};

// The lane where the route leaves the car's road.
LaneWay nextOnRoute(const Navigation& navigation) {
    const std::vector<RouteLeg>& legs = navigation.plan().legs;
    for (size_t i = navigation.leg() + 1; i < legs.size(); ++i)
        if (legs[i].way.road != legs[navigation.leg()].way.road) return legs[i].way;
    return {};
}

void showLane(BandMaker& maker, const DriveSession& drive, bool lanes, bool route) {
    constexpr float kAhead = 1.5f, kShown = 160, kNextShown = 25;  // m
    const LaneFix& fix = drive.rules.fix;
    const LaneWay way{fix.road, fix.lane, fix.travelDir};
    float s0 = 0, s1 = 0;
    if (!lanes || !maker.router.span(fix.road, s0, s1)) return;
    const float dir = float(way.dir), end = way.dir > 0 ? s1 : s0;
    const float start = std::clamp(fix.s + kAhead * dir, s0, s1);
    const bool ends = drive.rules.laneEndsIn >= 0;
    const float shown = ends ? drive.rules.laneEndsIn : kShown;
    const float far = std::clamp(start + shown * dir, s0, s1);
    if (!route) {
        maker.addLane(Kind::Lane, way, start, far);
    } else if (drive.navigation.plan().legs[drive.navigation.leg()].way != way) {
        maker.addLane(Kind::OtherWay, way, start, far);
    }
    if (far != end || ends) return;

    const std::vector<LaneNext> ways = maker.router.next(way);
    const LaneWay taken = route ? nextOnRoute(drive.navigation) : LaneWay{};
    for (const LaneNext& next : ways)
        if (next.way != taken) maker.addNext(route ? Kind::OtherWay : Kind::Lane, next, kNextShown);
    constexpr float kBar = 0.5f, kWider = -0.2f;  // m
    if (ways.empty()) maker.addLane(Kind::Warning, way, end - kBar * dir, end, kWider, 1);
}

// The way through a junction that the car follows.
void showMovement(BandMaker& maker, const DriveSession& drive, bool route) {
    if (route && drive.navigation.onWay()) return;  // other ways begin where the route's does
    constexpr float kWithin = 6, kNextShown = 30;   // m
    const glm::vec2 car = inPlan(drive.car.pos);
    const std::vector<LaneNext> ways = maker.router.next(drive.rules.lane());
    const LaneNext* followed = nullptr;
    size_t passed = 0;
    float best = kWithin;
    for (const LaneNext& next : ways)
        for (size_t i = 0; i < next.path.size(); ++i)
            if (const float away = glm::distance(inPlan(next.path[i]), car); away < best) {
                best = away;
                followed = &next;
                passed = i + 1;
            }
    if (followed && !(route && followed->way == nextOnRoute(drive.navigation)))
        maker.addNext(Kind::Lane, *followed, kNextShown, passed);
}

// At a fork, where more than one way leads straight on: which side of the others does the route take?
std::string sideOfFork(const LaneRouter& router, const RouteLeg& before, const RouteLeg& after) {
    const auto start = [&](const LaneWay& way, glm::vec2& point) {
        float s0 = 0, s1 = 0;
        if (!router.span(way.road, s0, s1)) return false;
        const float s = way.dir > 0 ? s0 : s1;
        const std::vector<glm::vec3> points = router.lanePoints(way, s, s, kStep, 0);
        if (points.empty()) return false;
        point = inPlan(points.front());
        return true;
    };
    const std::vector<glm::vec3> end = router.lanePoints(before.way, before.s1 - before.way.dir, before.s1, 1, 0);
    glm::vec2 taken, other;
    if (end.size() < 2 || !start(after.way, taken)) return {};
    const glm::vec2 ahead = inPlan(end.back() - end.front()), right(-ahead.y, ahead.x);
    std::string side;
    for (const LaneNext& next : router.next(before.way))
        if (next.way != after.way && next.kind == kTurnStraight && start(next.way, other))
            side = glm::dot(right, taken - other) > 0 ? "Keep right" : "Keep left";
    return side;
}

bool isRoundabout(const Network& map, uint32_t id) {
    const Node* node = map.node(id);
    return node && !node->split && node->control == JunctionControl::Roundabout && map.degree(id) > 2;
}

// Which of a roundabout's exits a way through it takes, as a driver counts them who passes the others.
int exitNumber(const Network& map, const LaneRouter& router, const RouteLeg& leg) {
    const glm::vec2 middle = inPlan(map.node(leg.node)->pos);
    const float circling = countryProfile(map.country).drivesLeft ? 1 : -1;  // clockwise
    const auto angle = [&](const glm::vec3& p) { return std::atan2(p.z - middle.y, p.x - middle.x); };
    const auto driven = [&](const glm::vec3& exit) {
        const float turned = circling * (angle(exit) - angle(leg.path.front()));
        return turned < 0 ? turned + glm::two_pi<float>() : turned;
    };
    std::set<uint32_t> passed;
    for (const LaneMove& move : router.moves(leg.node)) {
        if (!trafficLane(map.road(move.toRoad)->profile.lanes[move.toLane])) continue;  // for bicycles only
        if (move.toRoad != leg.way.road && driven(move.path.back()) < driven(leg.path.back())) passed.insert(move.toRoad);
    }
    return static_cast<int>(passed.size()) + 1;
}

std::string takeExit(int number) {
    static const char* const kEndings[] = {"th", "st", "nd", "rd"};
    return "At the roundabout, take the " + std::to_string(number) + kEndings[number < 4 ? number : 0] + " exit";
}

std::string instructionAt(const Network& map, const LaneRouter& router, const RouteLeg& before, const RouteLeg& leg) {
    if (!leg.path.empty() && isRoundabout(map, leg.node)) return takeExit(exitNumber(map, router, leg));
    if (leg.laneChange)
        return (leg.way.dir > 0) == (leg.way.lane > before.way.lane) ? "Change to the lane on your right"
                                                                     : "Change to the lane on your left";
    if (leg.kind == kTurnLeft) return "Turn left";
    if (leg.kind == kTurnRight) return "Turn right";
    if (leg.kind == kTurnU) return "Make a U-turn";
    return leg.way.road == before.way.road ? "" : sideOfFork(router, before, leg);
}

}  // namespace

std::vector<GuideBand> guideBands(const DriveSession& drive, const LaneRouter& router, bool lanes, bool route) {
    constexpr float kBehind = 4, kWrongShown = 60;  // m
    const LaneFix& fix = drive.rules.fix;
    BandMaker maker{router, drive.world};
    route = route && drive.navigation.hasPlan();
    if (!lanes && !route) return {};
    if (route) maker.addRoute(drive.navigation);
    if (fix.road && fix.wrongWay) {
        maker.addLane(Kind::Warning, {fix.road, fix.lane, fix.travelDir}, fix.s - kBehind * fix.travelDir,
                      fix.s + kWrongShown * fix.travelDir);
    } else if (fix.road && fix.traffic) {
        showLane(maker, drive, lanes, route);
    } else if (fix.node && lanes) {
        showMovement(maker, drive, route);
    }
    return maker.bands;
}

Instruction nextInstruction(const Network& map, const DriveSession& drive, const LaneRouter& router) {
    constexpr float kSeen = 3000;  // m
    const Navigation& navigation = drive.navigation;
    const std::vector<AssistPoint>& points = navigation.way().points;
    const std::vector<RouteLeg>& legs = navigation.plan().legs;
    if (!navigation.hasPlan() || points.empty()) return {};
    const float here = points[navigation.nearest()].at;
    // One leg ends where the next begins: which of the two points is nearer changes from one picture to the next.
    constexpr float kSamePlace = 0.1f;  // m
    size_t nearest = navigation.nearest();
    while (nearest + 1 < points.size() && points[nearest + 1].at - here < kSamePlace) ++nearest;
    const AssistPoint& now = points[nearest];
    // A roundabout takes a while, with the other exits on the way.
    if (now.leg > 0 && isRoundabout(map, now.junction)) return {instructionAt(map, router, legs[now.leg - 1], legs[now.leg])};
    for (size_t i = nearest + 1; i < points.size() && points[i].at - here < kSeen; ++i) {
        if (points[i].leg == points[i - 1].leg) continue;
        std::string text = instructionAt(map, router, legs[points[i].leg - 1], legs[points[i].leg]);
        if (!text.empty()) return {std::move(text), points[i - 1].at - here};
    }
    if (points.back().at - here < kSeen) return {"The end of the route", points.back().at - here};
    return {"Follow the road"};
}
