// How everybody moves on: along lanes and free paths, sideways into other lanes, and through nodes onto the next road.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "geometry/junction_mesh.h"
#include "model/plane.h"
#include "scenario/lane_room.h"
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
constexpr float kShortestPath = 0.1f;  // m; shorter ones lead nowhere, and lanes just go on
constexpr float kOpposite = -0.75f;    // cosine between headings
constexpr float kSlowingRoad = 30;     // m; on shorter ones a turn comes up too soon to slow down
constexpr int kRespawnAttempts = 30;
constexpr float kStub = 10;  // m of road that nobody drives into when it ends there

float sign(const LaneWay& way) { return way.dir > 0 ? 1.f : -1.f; }

// Where the route goes on after this road; null when it ends here.
const RouteLeg* nextRoadLeg(const RoutePlan& plan, uint32_t road) {
    for (const RouteLeg& leg : plan.legs)
        if (leg.way.road != road) return &leg;
    return nullptr;
}

float speedThrough(const std::vector<glm::vec3>& path, float length) {
    float turned = 0;  // rad, as long as the pieces are short
    glm::vec3 before(0);
    for (size_t i = 1; i < path.size(); ++i) {
        const glm::vec3 dir = levelled(path[i] - path[i - 1], before);
        if (i > 1) turned += glm::distance(before, dir);
        before = dir;
    }
    return daredSpeed(turned, length);
}

glm::vec3 wayIn(const std::vector<glm::vec3>& path) { return levelled(path[1] - path[0], {}); }

bool turnsRound(const glm::vec3& wayIn, const std::vector<glm::vec3>& path) {
    return glm::dot(wayIn, levelled(path.back() - path[path.size() - 2], {})) < kOpposite;
}

// However sharply lanes and paths bend, a vehicle's body comes round over some way.
glm::vec3 steered(const glm::vec3& heading, const glm::vec3& wanted, float distance) {
    constexpr float kTightest = 1;  // rad/m
    const glm::vec2 from = inPlan(heading);
    const float angle = turnAngle(from, inPlan(wanted)), most = kTightest * distance;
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
    agent.odometer += distance;
    blendSideways(agent, dt);
    if (agent.walking) return walk(agent, distance);
    if (agent.parked) return;
    if (agent.onJunction) return crossJunction(agent, distance);
    agent.left.dist += distance;
    if (agent.left.dist > agent.left.length + agent.halfLength) agent.left = {};
    blendLanes(agent, dt);
    if (!agent.route.empty()) followRoute(agent);
    if (agent.takeRoad) changeLaneForExit(agent);

    agent.s += distance * agent.dirSign / (agent.traffic ? 1 : stretch(agent));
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
float ScenarioSim::Impl::stretch(const Agent& agent) const {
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

void ScenarioSim::Impl::keepPlace(Agent& agent, float t) const {
    const Road* road = map.road(agent.road);
    if (!road || agent.lane < 0 || agent.lane >= laneCount(road->profile)) return;
    agent.drift = t - road->profile.laneMiddle(agent.lane, agent.s) - agent.lateral;
    agent.driftT = std::abs(agent.drift) > kInLane ? 0 : 1;
}

void ScenarioSim::Impl::startLaneChange(Agent& agent, int lane, float time) const {
    if (agent.targetLane >= 0) {
        agent.lane = laneNow(agent);
        keepPlace(agent, agent.t);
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
    if (!done) keepPlace(agent, agent.t);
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
bool ScenarioSim::Impl::changeLanesOn(Agent& agent, const Node& node, float overshoot) {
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
    if (node && changeLanesOn(agent, *node, overshoot)) return;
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
    keepPlace(agent, glm::dot(inPlan(agent.pos - frame.pos), inPlan(frame.side)));
    if (agent.traffic) agent.targetSpeed = speedLimit(agent.road, agent.lane);
    agent.goesBefore.clear();
    agent.drivesThrough.clear();
}

ScenarioSim::Impl::Turn ScenarioSim::Impl::turnAt(Agent& agent, const Node& node) {
    if (node.split) return turnAtSplit(agent, node);
    const Turn turn = turnThrough(agent, {agent.road, agent.laneToBe(), agent.dirSign > 0 ? 1 : -1}, node);
    const bool wrongWay = static_cast<float>(router.laneDir(agent.road, agent.laneToBe())) * agent.dirSign < 0;
    const bool beside = !trafficLane(map.road(agent.road)->profile.lanes[agent.laneToBe()]);
    if (turn.road || !(wrongWay || beside)) return turn;
    if (node.isIntersection(map)) return turnAgainst(agent, node);
    std::vector<uint32_t> others = map.roadsAt(node.id);  // no movement leads the wrong way, but the lane goes on
    std::erase(others, agent.road);
    return nearestLane(agent, node, others);
}

ScenarioSim::Impl::Turn ScenarioSim::Impl::turnThrough(Agent& agent, const LaneWay& way, const Node& node) {
    const LaneMove* move = chooseMove(agent, way, node);
    if (!move) return {.chosen = true};
    if (agent.traffic && way.road == agent.road && stepsAside(move->kind, move->path)) {
        const Turn ahead = nearestLane(agent, node, {move->toRoad});
        const RoadGeo* entry = geo.road(ahead.road);
        const glm::vec3 start = entry ? entry->curve.pointAt(ahead.s, ahead.t, 0) : move->path.back();
        if (glm::distance(inPlan(start), inPlan(move->path.front())) < kSameLaneWithin) return ahead;
    }
    return turnBy(*move, node, false);
}

// Who comes the wrong way meets those that drive into its lane, and goes on to where they come from.
ScenarioSim::Impl::Turn ScenarioSim::Impl::turnAgainst(const Agent& agent, const Node& node) const {
    const LaneMove* pick = nullptr;
    const auto rank = [&](const LaneMove& move) { return 2 * (move.fromRoad == agent.takeRoad) + (move.kind == kTurnStraight); };
    for (const LaneMove& move : router.moves(node.id)) {
        const bool here =
            move.toRoad == agent.road && move.toLane == agent.laneToBe() && (move.toEnd == 1) == (agent.dirSign > 0);
        if (here && (!pick || rank(move) > rank(*pick))) pick = &move;
    }
    return pick ? turnBy(*pick, node, true) : Turn{.chosen = true};
}

ScenarioSim::Impl::Turn ScenarioSim::Impl::turnBy(const LaneMove& move, const Node& node, bool against) const {
    Turn turn{.chosen = true, .against = against};
    const Road* road = map.road(against ? move.fromRoad : move.toRoad);
    const RoadGeo* entry = road ? geo.road(road->id) : nullptr;
    if (!entry) return turn;
    const bool atEnd = (against ? move.fromEnd : move.toEnd) == 1;
    turn.road = road->id;
    turn.lane = against ? move.fromLane : move.toLane;
    const RoadSpan span = drivableSpan(*entry);
    turn.s = atEnd ? span.s1 : span.s0;
    turn.room = span.s1 - span.s0;
    turn.t = road->profile.laneMiddle(turn.lane, turn.s);
    turn.dir = atEnd ? -1 : 1;
    turn.length = lengthOf(move.path);
    if (turn.length < kShortestPath) return turn;
    turn.node = node.id;
    turn.move = &move;
    turn.speed = speedThrough(move.path, turn.length);
    return turn;
}

void ScenarioSim::Impl::chooseTurns(Agent& agent) {
    if (!agent.turn.chosen)
        if (const Node* node = nodeAhead(agent)) agent.turn = turnAt(agent, *node);
    const Turn& turn = agent.turn;
    if (agent.then.chosen || !turn.move || turn.room > kSlowingRoad) return;
    const Road& road = *map.road(turn.road);
    const Node* node = map.node(turn.dir > 0 ? road.b : road.a);
    if (node && !node->split) agent.then = turnThrough(agent, {turn.road, turn.lane, turn.dir > 0 ? 1 : -1}, *node);
}

// Drivers neither turn round on a junction, nor node by node on a large crossing, nor into a stub, where they would have to.
bool ScenarioSim::Impl::leadsSomewhere(const Agent& agent, const LaneMove& move) const {
    const Road* road = map.road(move.toRoad);
    const RoadGeo* entry = geo.road(move.toRoad);
    if (!road || !entry || move.path.size() < 2) return false;
    if (turnsRound(wayIn(move.path), move.path) || turnsRound(agent.cameIn, move.path)) return false;
    const RoadSpan span = drivableSpan(*entry);
    return span.s1 - span.s0 > kStub || !deadEnds.contains(move.toEnd == 1 ? road->a : road->b);
}

// Background vehicles turn at random, actors go where their route or an event sends them, else straight on.
const LaneMove* ScenarioSim::Impl::chooseMove(Agent& agent, const LaneWay& way, const Node& node) {
    std::vector<const LaneMove*> candidates;
    for (const LaneMove& move : router.moves(node.id))
        if (move.fromRoad == way.road && move.fromLane == way.lane && (move.fromEnd == 1) == (way.dir > 0))
            candidates.push_back(&move);
    if (candidates.empty()) return nullptr;
    if (agent.traffic) {
        const std::vector<glm::vec3>& path = candidates.front()->path;
        if (geo.road(way.road)->curve.length > kLongestLink && path.size() > 1) agent.cameIn = wayIn(path);
        const auto last = std::stable_partition(candidates.begin(), candidates.end(),
                                                [&](const LaneMove* move) { return leadsSomewhere(agent, *move); });
        if (last != candidates.begin()) candidates.erase(last, candidates.end());
        return candidates[agent.rng() % candidates.size()];
    }

    const LaneMove* pick = nullptr;
    if (const RouteLeg* leg = nextRoadLeg(agent.plan, agent.road))
        for (const LaneMove* move : candidates)
            if (move->toRoad == leg->way.road && (!pick || move->toLane == leg->way.lane)) pick = move;
    for (const LaneMove* move : candidates)
        if (move->toRoad == agent.takeRoad) pick = move;
    if (pick) return pick;
    for (const LaneMove* move : candidates)
        if (move->kind == kTurnStraight) pick = move;
    return pick ? pick : candidates.front();
}

// At a split lanes go on without a junction: into the nearest lane of the road that the agent is to take, else of any.
ScenarioSim::Impl::Turn ScenarioSim::Impl::turnAtSplit(const Agent& agent, const Node& node) const {
    const RouteLeg* leg = nextRoadLeg(agent.plan, agent.road);
    std::vector<uint32_t> wanted, others;
    for (const uint32_t road : splitRoads.at(node.id)) {
        if (road == agent.road) continue;
        others.push_back(road);
        if (road == agent.takeRoad || (leg && road == leg->way.road)) wanted = {road};
    }
    const Turn turn = nearestLane(agent, node, wanted);
    return turn.road ? turn : nearestLane(agent, node, others);
}

ScenarioSim::Impl::Turn ScenarioSim::Impl::nearestLane(const Agent& agent, const Node& node,
                                                       const std::vector<uint32_t>& roads) const {
    const RoadSpan span = drivableSpan(*geo.road(agent.road));
    const float end = agent.dirSign > 0 ? span.s1 : span.s0;
    const float aside = map.road(agent.road)->profile.laneMiddle(agent.laneToBe(), end) + offset(agent);
    const glm::vec3 from = geo.road(agent.road)->curve.pointAt(end, aside, 0);
    const glm::vec3 heading = agent.dirSign * geo.road(agent.road)->curve.at(end).dir;
    const bool wrongWay = static_cast<float>(router.laneDir(agent.road, agent.laneToBe())) * agent.dirSign < 0;
    const Lane& own = map.road(agent.road)->profile.lanes[agent.laneToBe()];
    Turn turn{.chosen = true};
    float best = kNever;
    for (const uint32_t id : roads) {
        const Road* road = map.road(id);
        const RoadGeo* entry = geo.road(id);
        if (!road || !entry) continue;
        const int leaving = road->b == node.id ? -1 : 1;
        const float s = leaving < 0 ? drivableSpan(*entry).s1 : drivableSpan(*entry).s0;
        if (glm::dot(heading, static_cast<float>(leaving) * entry->curve.at(s).dir) < 0) continue;  // back where it came from
        for (int lane = 0; lane < laneCount(road->profile); ++lane) {
            const Lane& found = road->profile.lanes[lane];
            if (trafficLane(own) ? !trafficLane(found) || (found.dir != leaving) != wrongWay : found.type != own.type) continue;
            if (!laneOpen(road->profile.laneWidthAt(lane, s))) continue;
            const float t = road->profile.laneMiddle(lane, s);
            const float away = glm::distance(entry->curve.pointAt(s, t, 0), from);
            if (away >= best) continue;
            best = away;
            turn = {.chosen = true, .road = id, .lane = lane, .s = s, .t = t, .dir = static_cast<float>(leaving)};
            turn.room = drivableSpan(*entry).s1 - drivableSpan(*entry).s0;
        }
    }
    return turn;
}
