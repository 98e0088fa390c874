#include "drive/traffic_rules.h"

#include <algorithm>
#include <cmath>

#include "model/country.h"
#include "model/plane.h"
#include "model/speed.h"
#include "model/text.h"
#include "topology/movements.h"

namespace {

constexpr float kMoving = 1;     // m/s; whoever is slower parks or turns round
constexpr float kInside = 0.4f;  // m beyond an edge, from where on a car counts as in the next lane

// On a narrow road one passes others with some of the car beyond the middle: until it is well inside the oncoming lane, it counts
// as in its own.
void stayInOwnLane(const Profile& profile, LaneFix& fix) {
    for (const int side : {-1, 1}) {
        const int own = nextOpenLane(profile, fix.lane, side, fix.s);
        if (own < 0 || !trafficLane(profile.lanes[own]) || profile.lanes[own].dir != fix.travelDir) continue;
        if (side * (profile.edge(side < 0 ? fix.lane : fix.lane + 1, fix.s) - fix.t) >= kInside) continue;
        fix.lane = own;
        fix.laneDir = fix.travelDir;
        fix.wrongWay = false;
        return;
    }
}

// Whether a car follows a way through a junction, also where another road lies over it already.
bool follows(const LaneNext& way, const glm::vec3& ground) {
    constexpr float kBeside = 1, kLevel = 2;  // m
    for (size_t i = 1; i < way.path.size(); ++i) {
        const glm::vec3 &from = way.path[i - 1], &to = way.path[i];
        const SegmentPoint at = nearestOnSegment(inPlan(from), inPlan(to), inPlan(ground));
        if (at.distance < kBeside && std::abs(std::lerp(from.y, to.y, at.t) - ground.y) < kLevel) return true;
    }
    return false;
}

const char* turnVerb(uint8_t kind) {
    switch (kind) {
        case kTurnLeft:
            return "turned left";
        case kTurnRight:
            return "turned right";
        case kTurnU:
            return "made a U-turn";
        default:
            return "went straight on";
    }
}

}  // namespace

TrafficRules::TrafficRules(const Network& map, const GeoCache& geo, const LaneRouter& router)
    : map_(map), geo_(geo), router_(router) {}

// True once, when it has gone on for longer than is tolerated.
bool TrafficRules::Episode::goesOn(float dt, float tolerated) {
    lasted += dt;
    if (logged || lasted <= tolerated) return false;
    return logged = true;
}

void TrafficRules::log(Rule rule, std::string text, float time, DriveLog& log) {
    ++breaches[rule];
    log.add({time, std::move(text), true});
}

// Where roads lie over each other, a car is on the road of its way, else on the one that it has been on or one that follows.
void TrafficRules::locate(const Car& car, const Navigation& navigation) {
    const glm::vec2 ahead = car.pose().forward();
    const glm::vec3 heading(ahead.x, 0, ahead.y);
    const auto driveable = [&](uint32_t road) {
        return router_.locateOn(road, car.footing(), heading, fix) && fix.traffic && !fix.wrongWay;
    };
    constexpr float kTightBend = 8;  // m/s that is comfortable there
    const AssistWay& way = navigation.way();
    if (navigation.onWay() && (navigation.hasPlan() || way.points[navigation.nearest()].bendSpeed < kTightBend)) {
        fix = locateOnWay(router_, way, navigation.nearest(), car.footing(), heading);
        // In a tight bend a car needs some of the lane beside its own.
        const LaneWay& lane = way.lanes[way.points[navigation.nearest()].leg];
        if (!fix.wrongWay || fix.road != lane.road) return;
        fix.lane = lane.lane;
        fix.laneDir = fix.travelDir = lane.dir;
        fix.wrongWay = false;
        return;
    }
    if (known_) {
        if (driveable(last_.road)) return;
        const std::vector<LaneNext> ways = router_.next(last_);
        for (const LaneNext& next : ways)
            if (driveable(next.way.road)) return;
        const auto followed = std::ranges::find_if(ways, [&](const LaneNext& next) { return follows(next, car.footing()); });
        if (followed != ways.end()) {
            fix = {};
            fix.node = followed->node;
            return;
        }
        const Road* road = map_.road(last_.road);
        const auto junction = geo_.nodes.find(!road ? 0 : last_.dir > 0 ? road->b : road->a);
        if (junction != geo_.nodes.end() && junction->second.covers(car.footing())) {
            fix = {};
            fix.node = junction->first;
            return;
        }
    }
    router_.locate(car.footing(), heading, fix);
}

void TrafficRules::look(const Car& car, const Navigation& navigation) {
    locate(car, navigation);
    const Road* road = map_.road(fix.road);
    if (road && fix.wrongWay) stayInOwnLane(road->profile, fix);
    // The limit goes on through a junction, but nobody drives round a roundabout as fast as towards it.
    const Node* node = map_.node(fix.node);
    if (!node || node->control == JunctionControl::Roundabout)
        limit = road && fix.lane >= 0 ? road->profile.lanes[fix.lane].speed : 0;
}

// Where a road's traffic turns back into it, as at a dead end, a car swings out over the oncoming lane.
bool TrafficRules::turnsRound() const {
    constexpr float kRoom = 15;  // m before the road's end
    const Road* road = map_.road(fix.road);
    float s0 = 0, s1 = 0;
    if (!road || !router_.span(fix.road, s0, s1)) return false;
    if ((fix.travelDir > 0 ? s1 - fix.s : fix.s - s0) > kRoom) return false;
    for (int lane = 0; lane < laneCount(road->profile); ++lane) {
        if (road->profile.lanes[lane].dir != fix.travelDir) continue;
        for (const LaneNext& next : router_.next({fix.road, lane, fix.travelDir}))
            if (next.way.road == fix.road) return true;
    }
    return false;
}

void TrafficRules::update(const Car& car, const Navigation& navigation, float time, float dt, DriveLog& log) {
    look(car, navigation);
    const bool moving = car.speed() > kMoving && !navigation.turning();
    if (!fix.wrongWay || !moving || turnsRound()) {
        wrongWay_ = {};
    } else if (wrongWay_.goesOn(dt, 1)) {
        this->log(WrongWay,
                  "Drove against the direction of lane " + std::to_string(fix.lane + 1) + " of road " + std::to_string(fix.road),
                  time, log);
    }
    checkSpeed(car, dt, time, log);
    if (fix.road || fix.node) {
        offRoad_ = {};
    } else if (moving && offRoad_.goesOn(dt, 1)) {
        this->log(OffRoad, "Left the road", time, log);
    }
    offRoadFor = offRoad_.lasted;
    checkLane(car, navigation, dt, time, log);
    lookForLaneEnd();
}

void TrafficRules::checkSpeed(const Car& car, float dt, float time, DriveLog& log) {
    const float speed = kKmhPerMs * car.speed();
    if (!fix.road || limit <= 0 || speed <= limit) {
        speeding_ = {};
    } else if (speed > toleratedSpeed(limit) && speeding_.goesOn(dt, 2)) {
        const CountryProfile& country = countryProfile(map_.country);
        this->log(Speeding,
                  formatted("%.0f %s where the limit is %.0f (road %u)", speedShown(speed, country), speedUnit(country),
                            speedShown(limit, country), fix.road),
                  time, log);
    }
}

void TrafficRules::checkLane(const Car& car, const Navigation& navigation, float dt, float time, DriveLog& log) {
    constexpr float kSettledFor = 5;  // m, before another road is judged: roads cross and run side by side
    const Road* road = map_.road(fix.road);
    if (!road || !fix.traffic || fix.wrongWay) return;
    const LaneWay now{fix.road, fix.lane, fix.travelDir};
    const Profile& profile = road->profile;
    const bool inside = fix.t > profile.edge(fix.lane, fix.s) + kInside && fix.t < profile.edge(fix.lane + 1, fix.s) - kInside;
    const bool routed = navigation.hasPlan() && navigation.onWay();  // a route is legal
    onRoad_ += car.speed() * dt;
    if (!known_ || routed || now == last_) {
        if (now.road != last_.road) before_ = {};
        last_ = now;
        known_ = true;
        settled_ = 0;
        return;
    }
    if (!inside) return;
    if (now.road == last_.road) {
        if (now.dir == last_.dir && !router_.mayChangeLane(now.road, last_.lane, now.lane, fix.s))
            this->log(SolidLine, "Changed lanes across a line that may not be crossed (road " + std::to_string(now.road) + ")",
                      time, log);
    } else {
        settled_ += car.speed() * dt;
        if (settled_ < kSettledFor) return;
        constexpr int kShortRoads = 4;
        constexpr float kFork = 60;  // m beyond a fork where both roads may lie over each other
        const bool otherBranch = onRoad_ < kFork && leadsTo(before_, now, 0);
        if (!otherBranch && !leadsTo(last_, now, kShortRoads)) this->log(ForbiddenTurn, forbiddenTurn(now), time, log);
        if (!otherBranch) before_ = last_;
        onRoad_ = 0;
    }
    last_ = now;
    settled_ = 0;
}

// Whether traffic gets from a lane onto another road, after a legal lane change, too, and across roads too short to settle on.
bool TrafficRules::leadsTo(const LaneWay& from, const LaneWay& to, int throughShort) const {
    constexpr float kShort = 30, kLaneChange = 60, kStep = 10;  // m
    const Road* road = map_.road(from.road);
    float s0 = 0, s1 = 0;
    if (!road || !router_.span(from.road, s0, s1)) return false;
    const auto mayLeaveFrom = [&](int lane) {
        if (lane == from.lane) return true;
        for (float back = 0; back < std::min(kLaneChange, s1 - s0); back += kStep)
            if (router_.mayChangeLane(from.road, from.lane, lane, from.dir > 0 ? s1 - back : s0 + back)) return true;
        return false;
    };
    for (int lane = 0; lane < laneCount(road->profile); ++lane) {
        if (!mayLeaveFrom(lane)) continue;
        for (const LaneNext& next : router_.next({from.road, lane, from.dir})) {
            if (next.way.road == to.road && next.way.dir == to.dir) return true;
            float n0 = 0, n1 = 0;
            if (throughShort > 0 && router_.span(next.way.road, n0, n1) && n1 - n0 < kShort &&
                leadsTo(next.way, to, throughShort - 1))
                return true;
        }
    }
    return false;
}

std::string TrafficRules::forbiddenTurn(const LaneWay& to) const {
    const Road* road = map_.road(last_.road);
    const uint32_t node = !road ? 0 : last_.dir > 0 ? road->b : road->a;
    std::string reason = "not a movement the junction allows";
    uint8_t kind = kTurnStraight;
    for (const LaneMove& move : nodeMoves(map_, geo_, node, MoveSet::WithIllegal)) {
        if (move.fromRoad != last_.road || move.toRoad != to.road) continue;
        kind = move.kind;
        if (!move.allowed) {
            reason = "the junction does not allow it from that road";
        } else if (move.fromLane != last_.lane) {
            reason = "not from that lane";
        } else if (!move.legal) {
            reason = "that lane may not make that turn";
        }
    }
    return formatted("At node %u, %s from lane %d of road %u onto road %u: %s", node, turnVerb(kind), last_.lane + 1, last_.road,
                     to.road, reason.c_str());
}

void TrafficRules::lookForLaneEnd() {
    constexpr float kSeen = 300, kStep = 2;              // m
    constexpr float kClosed = 0.6f, kWideEnough = 2.5f;  // m
    laneEndsIn = -1;
    moveOver = 0;
    const Road* road = map_.road(fix.road);
    float s0 = 0, s1 = 0;
    if (!road || !fix.traffic || fix.wrongWay || !road->profile.shaped() || !router_.span(fix.road, s0, s1)) return;
    const Profile& profile = road->profile;
    for (float ahead = kStep; ahead < kSeen; ahead += kStep) {
        const float s = fix.s + fix.travelDir * ahead;
        if (s <= s0 || s >= s1) return;
        if (profile.laneWidthAt(fix.lane, s) >= kClosed) continue;
        laneEndsIn = ahead;
        for (const int side : {-1, 1}) {
            const int lane = nextOpenLane(profile, fix.lane, side, s);
            if (lane < 0) continue;
            const Lane& beside = profile.lanes[lane];
            if (trafficLane(beside) && beside.dir == fix.laneDir && profile.laneWidthAt(lane, s) > kWideEnough)
                moveOver = side * fix.travelDir;
        }
        return;
    }
}
