// How everybody moves on: along lanes and free paths, sideways into other lanes, and through nodes onto the next road.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "model/plane.h"
#include "scenario/scenario_points.h"
#include "scenario/sim_state.h"

namespace {

constexpr float kPlanEvery = 0.5f;     // s, at most
constexpr float kLaneChangeTime = 3;   // s, of one that a route asks for
constexpr float kLaneChangeEarly = 5;  // m before its planned station
constexpr float kExitNotice = 2;       // times the way that the lane changes before an exit take
constexpr float kDriftPerLane = 3.5f;  // m that a lane change's time is for; a longer way takes longer
constexpr float kDriftSpeed = 3;       // m/s; slower vehicles take longer, too, and a vehicle that stands stays where it is
constexpr float kInLane = 0.05f;       // m off
constexpr int kRespawnAttempts = 30;

float sign(const LaneWay& way) { return way.dir > 0 ? 1.f : -1.f; }

// However sharply lanes and paths bend, a vehicle's body comes round over some way.
glm::vec3 steered(const glm::vec3& heading, const glm::vec3& wanted, float distance) {
    constexpr float kTightest = 1;  // rad/m
    const glm::vec2 from = inPlan(heading);
    const float angle = turnAngle(from, inPlan(wanted)), most = kTightest * std::abs(distance);
    if (std::abs(angle) <= most) return wanted;
    const float turn = std::copysign(most, angle);
    const glm::vec2 to = std::cos(turn) * from + std::sin(turn) * glm::vec2(-from.y, from.x);
    return {to.x, 0, to.y};
}

}  // namespace

float daredSpeed(float turned, float length) {
    constexpr float kSidewaysAccel = 2;  // m/s^2
    constexpr float kLeast = 2;          // m/s
    return std::max(std::sqrt(kSidewaysAccel * length / std::max(turned, 0.001f)), kLeast);
}

void ScenarioSim::Impl::move(Agent& agent, float dt) {
    if (!agent.active && agent.traffic) respawn(agent, 1);  // there was no free place so far
    if (!agent.active) return;
    const float distance = agent.speed * dt;
    agent.odometer += std::abs(distance);
    blendSideways(agent, dt);
    if (agent.walking) return walk(agent, distance);
    if (agent.parked) return;
    if (agent.onJunction) return crossJunction(agent, distance);
    agent.left.dist += distance;
    if (agent.left.dist > agent.left.length + agent.halfLength) agent.left = {};
    blendLanes(agent, dt);
    if (!agent.route.empty()) followRoute(agent);
    if (agent.takeRoad) changeLaneForExit(agent);

    agent.s += distance * agent.dirSign / (agent.traffic ? 1 : wayLengthFactor(agent));
    const float rest = restOfRoad(agent);
    if (rest < 0 && distance > 0) nextRoad(agent, -rest);  // who stands at a corner stays there
    if (!agent.active && agent.traffic) respawn(agent, kRespawnAttempts);
    if (agent.active) placeDriven(agent, distance);
}

void ScenarioSim::Impl::placeDriven(Agent& agent, float distance) const {
    const glm::vec3 heading = agent.dir;
    place(agent);
    if (!agent.onJunction) agent.dir = steered(heading, agent.dir, distance);
}

// How much longer its way is than the road's line: more outside in a bend, less inside.
float ScenarioSim::Impl::wayLengthFactor(const Agent& agent) const {
    constexpr float kAhead = 1, kLeast = 0.2f;  // m; the tightest bend
    const Curve& curve = geo.road(agent.road)->curve;
    const float s = std::clamp(agent.s, 0.f, std::max(curve.length - kAhead, 0.f));
    const glm::vec3 way = curve.pointAt(s + kAhead, agent.t, 0) - curve.pointAt(s, agent.t, 0);
    return std::max(glm::length(way) / kAhead, kLeast);
}

void ScenarioSim::Impl::blendSideways(Agent& agent, float dt) {
    if (agent.driftT < 1) {
        const float time = kLaneChangeTime * std::max(1.f, std::abs(agent.drift) / kDriftPerLane);
        agent.driftT = std::min(1.f, agent.driftT + dt / time * std::min(1.f, agent.speed / kDriftSpeed));
    }
    if (agent.lateralT >= 1) return;
    agent.lateralT = std::min(1.f, agent.lateralT + dt / agent.lateralTime);
    agent.lateral = glm::mix(agent.lateralFrom, agent.lateralTo, taperAt(TaperShape::Smooth, agent.lateralT));
    if (agent.lateralT >= 1) end(agent.lateralEvent);
}

float ScenarioSim::Impl::offset(const Agent& agent) const {
    return agent.lateral + agent.drift * (1 - taperAt(TaperShape::Smooth, agent.driftT));
}

void ScenarioSim::Impl::driftFrom(Agent& agent, float t) const {
    const Road* road = map.road(agent.road);
    if (!road || agent.lane < 0 || agent.lane >= laneCount(road->profile)) return;
    agent.drift = t - road->profile.laneMiddle(agent.lane, agent.s) - agent.lateral;
    agent.driftT = std::abs(agent.drift) > kInLane ? 0 : 1;
}

void ScenarioSim::Impl::startLaneChange(Agent& agent, int lane, float time) const {
    if (agent.targetLane >= 0) {
        agent.lane = laneNow(agent);
        driftFrom(agent, agent.t);
    }
    agent.targetLane = lane;
    agent.laneT = 0;
    agent.laneTime = time;
}

int ScenarioSim::Impl::laneNow(const Agent& agent) const {
    return agent.targetLane >= 0 && agent.laneT >= 0.5f ? agent.targetLane : agent.lane;
}

void ScenarioSim::Impl::blendLanes(Agent& agent, float dt) {
    if (agent.laneT >= 1) return;
    const float pace = agent.traffic ? std::min(1.f, agent.speed / kDriftSpeed) : 1;  // events take the time that they say
    agent.laneT = std::min(1.f, agent.laneT + pace * dt / agent.laneTime);
    if (agent.laneT >= 1) endLaneChange(agent);
}

// At the end of a road it ends wherever it has got to, in the nearer lane.
void ScenarioSim::Impl::endLaneChange(Agent& agent) {
    if (agent.targetLane < 0) return;
    const bool done = agent.laneT >= 1;
    agent.lane = laneNow(agent);
    if (agent.lane != agent.targetLane) agent.turn = agent.then = {};
    agent.targetLane = -1;
    agent.laneT = 1;
    if (!done) driftFrom(agent, agent.t);
    end(agent.laneEvent);
}

void ScenarioSim::Impl::walk(Agent& agent, float distance) {
    agent.pathDist = std::min(agent.pathDist + distance, agent.pathLength);
    agent.pos = alongPolyline(agent.path, agent.pathDist, agent.dir);
    if (agent.pathDist >= agent.pathLength - 1e-4f) park(agent);
}

void ScenarioSim::Impl::park(Agent& agent) {
    agent.walking = false;
    agent.parked = true;
    agent.speedMode = SpeedMode::Keep;
    agent.speed = agent.targetSpeed = 0;
    end(agent.pathEvent);
}

// On the waypoint's own road: the other carriageway may be as near.
bool ScenarioSim::Impl::reaches(const Agent& agent, ScenarioPoint waypoint) const {
    if (waypoint.road != agent.road) return false;
    const RoadSpan& span = spanOf(agent);
    waypoint.s = std::clamp(waypoint.s, span.s0, span.s1);
    glm::vec3 point;
    return pointPosition(map, geo, waypoint, point) && glm::distance(inPlan(point), inPlan(agent.pos)) < kWaypointWithin;
}

void ScenarioSim::Impl::followRoute(Agent& agent) {
    const int waypoints = static_cast<int>(agent.route.size());
    if (agent.routeNext < waypoints && reaches(agent, agent.route[agent.routeNext])) {
        ++agent.routeNext;
        agent.planTime = -1;
    }
    if (agent.routeNext >= waypoints) {
        agent.plan = {};
        return;
    }
    const LaneWay way{agent.road, agent.lane, agent.dirSign > 0 ? 1 : -1};
    if (planIsStale(agent, way)) {
        agent.plan = router.planFrom(way, agent.s, {agent.route.begin() + agent.routeNext, agent.route.end()});
        agent.planTime = now();
        agent.planWay = way;
    }
    if (agent.laneT >= 1 && agent.plan.legs.size() > 1 && agent.plan.legs[1].laneChange)
        changeLaneForRoute(agent, agent.plan.legs[1]);
}

// A plan holds while the agent does what it says. It is made again in another lane, and when a waypoint was passed too far off.
bool ScenarioSim::Impl::planIsStale(const Agent& agent, const LaneWay& way) const {
    if (agent.planTime < 0 || !(agent.planWay == way)) return true;
    if (agent.plan.legs.empty() || now() - agent.planTime <= kPlanEvery) return false;
    return (agent.s - agent.plan.legs.front().s1) * sign(way) > 0;
}

// Plans change lanes late. Whoever is fast begins earlier where the marking allows it, to be across before the road ends.
void ScenarioSim::Impl::changeLaneForRoute(Agent& agent, const RouteLeg& leg) {
    if (leg.way.road != agent.road || leg.way.lane == agent.lane) return;
    const float until = (leg.s0 - agent.s) * agent.dirSign;
    const bool late = restOfRoad(agent) < agent.speed * kLaneChangeTime + kLaneChangeEarly &&
                      router.mayChangeLane(agent.road, agent.lane, leg.way.lane, agent.s);
    if (until > kLaneChangeEarly && !late) return;
    startLaneChange(agent, leg.way.lane, kLaneChangeTime);
}

// Whoever is to leave at a split moves over to the lane that does, if there still is a way.
void ScenarioSim::Impl::changeLaneForExit(Agent& agent) {
    const Node* node = nodeAhead(agent);
    if (agent.laneT < 1 || !node || !node->split || agent.takeRoad == agent.road) return;
    const int lane = laneOnto(agent, agent.takeRoad), lanes = std::abs(lane - agent.lane);
    if (lane < 0 || lanes == 0) return;
    if (restOfRoad(agent) > kExitNotice * static_cast<float>(lanes) * kLaneChangeTime * agent.speed) return;
    const int next = nextOpenLane(map.road(agent.road)->profile, agent.lane, lane > agent.lane ? 1 : -1, agent.s);
    if (router.mayChangeLane(agent.road, agent.lane, next, agent.s)) startLaneChange(agent, next, kLaneChangeTime);
}

// The nearest lane that goes on into the road at a split; -1 = none.
int ScenarioSim::Impl::laneOnto(const Agent& agent, uint32_t road) const {
    int nearest = -1;
    const int dir = agent.dirSign > 0 ? 1 : -1, lanes = laneCount(map.road(agent.road)->profile);
    for (int lane = 0; lane < lanes; ++lane) {
        if (router.laneDir(agent.road, lane) != dir) continue;
        if (nearest >= 0 && std::abs(lane - agent.lane) >= std::abs(nearest - agent.lane)) continue;
        for (const LaneNext& next : router.next({agent.road, lane, dir}))
            if (next.way.road == road) nearest = lane;
    }
    return nearest;
}

const RoadSpan& ScenarioSim::Impl::spanOf(const Agent& agent) const {
    if (agent.spanRoad != agent.road) {
        const RoadGeo* entry = geo.road(agent.road);
        agent.span = entry ? drivableSpan(*entry) : RoadSpan{agent.s, agent.s};
        agent.spanRoad = agent.road;
    }
    return agent.span;
}

float ScenarioSim::Impl::restOfRoad(const Agent& agent) const {
    const RoadSpan& span = spanOf(agent);
    return agent.dirSign > 0 ? span.s1 - agent.s : agent.s - span.s0;
}

const Node* ScenarioSim::Impl::nodeAhead(const Agent& agent) const {
    const Road* road = map.road(agent.road);
    return road ? map.node(agent.dirSign > 0 ? road->b : road->a) : nullptr;
}

// Where lanes just go on, an event's lane change does, too: a road that was cut in two is driven like the whole one. It ends
// where both lanes lead into the same one.
bool ScenarioSim::Impl::continueLaneChange(Agent& agent, const Node& node, float overshoot) {
    if (agent.targetLane < 0 || agent.laneEvent < 0) return false;
    Agent staying = agent;
    staying.targetLane = -1;
    const Turn from = turnAt(staying, node), to = turnAt(agent, node);
    if (!from.road || from.road != to.road || from.lane == to.lane || from.dir != to.dir || from.move || to.move) return false;
    const float drift = from.dir == agent.dirSign ? agent.drift : -agent.drift, driftT = agent.driftT;
    agent.turn = from;
    agent.then = {};
    enterLane(agent, overshoot);
    agent.targetLane = to.lane;
    agent.drift = drift;
    agent.driftT = driftT;
    return true;
}

void ScenarioSim::Impl::nextRoad(Agent& agent, float overshoot) {
    const Node* node = nodeAhead(agent);
    if (node && continueLaneChange(agent, *node, overshoot)) return;
    endLaneChange(agent);
    if (node && !(agent.traffic && agent.turn.chosen)) agent.turn = turnAt(agent, *node);
    if (!agent.turn.road && agent.pedestrian) {  // people stop where their sidewalk ends
        agent.speed = agent.targetSpeed = 0;
        return;
    }
    agent.active = agent.turn.road != 0;
    if (!agent.active) return;
    if (!agent.turn.move) return enterLane(agent, overshoot);
    agent.onJunction = true;
    agent.junctionDist = 0;
    crossJunction(agent, overshoot);
}

void ScenarioSim::Impl::crossJunction(Agent& agent, float distance) {
    agent.junctionDist += distance;
    glm::vec3 way = agent.dir;
    const Turn& turn = agent.turn;
    agent.pos = alongPolyline(turn.move->path, turn.against ? turn.length - agent.junctionDist : agent.junctionDist, way);
    if (turn.against) way = -way;
    agent.pos += agent.dirSign * offset(agent) * glm::vec3(-way.z, 0, way.x);
    agent.dir = steered(agent.dir, way, distance);
    if (agent.junctionDist < agent.turn.length) return;
    agent.onJunction = false;
    agent.left = {agent.turn.node, agent.turn.move, agent.turn.length, agent.junctionDist, true};
    enterLane(agent, agent.junctionDist - agent.turn.length);
    placeDriven(agent, distance);
}

void ScenarioSim::Impl::enterLane(Agent& agent, float overshoot) {
    if (agent.turn.dir != agent.dirSign)  // so that what is right of the driver stays there
        for (float* aside : {&agent.lateral, &agent.lateralFrom, &agent.lateralTo}) *aside = -*aside;
    agent.road = agent.turn.road;
    agent.lane = agent.turn.lane;
    agent.dirSign = agent.turn.dir;
    agent.s = agent.turn.s + overshoot * agent.dirSign;
    agent.turn = agent.then;
    agent.then = {};
    const CurveSample frame = geo.road(agent.road)->curve.at(agent.s);
    driftFrom(agent, glm::dot(inPlan(agent.pos - frame.pos), inPlan(frame.side)));
    if (agent.traffic) agent.targetSpeed = speedLimit(agent.road, agent.lane);
    agent.goesBefore.clear();
    agent.drivesThrough.clear();
}
