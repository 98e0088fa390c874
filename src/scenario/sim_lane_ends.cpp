// Lanes that end before their road does: they close, or only their neighbours lead on at the node. Whoever is still in one
// changes lanes in time.

#include <algorithm>
#include <cmath>

#include "model/lane_type.h"
#include "scenario/lane_room.h"
#include "scenario/sim_state.h"

namespace {

constexpr float kChangeTime = 3;         // s
constexpr float kShortestChange = 1.5f;  // s, for whoever has no time left
constexpr float kEarly = 2;              // times the way of the lane changes: drivers look for a gap from there on...
constexpr float kLookForGap = 50;        // m, at least
constexpr float kRoomToChange = 10;      // m that a waiting driver leaves before the lane's end
constexpr float kLeastGap = 2;           // m to others when moving in between them...
constexpr float kTightGap = 1;           // ...and for whoever pushes in, less than standing drivers leave
constexpr float kCrawling = 3;           // m/s
constexpr float kAtItsEnd = 5;           // m to where one has to wait: only the first of a queue is let in
constexpr float kReaction = 0.5f;        // s that the one behind needs
constexpr float kOthersBraking = 2;      // m/s^2 that it may have to brake with
constexpr float kPushedBraking = 3;      // ...for somebody who has no way left
constexpr float kOwnAccel = 1.5f;        // m/s^2, of whoever moves in ahead of it
constexpr float kPushesInAfter = 3;      // s of standing, after which one pushes in
constexpr float kLongQueue = 60;         // s

// s that somebody stands at its lane's end before a driver lets it in. Where many lanes end, one after the other, each would let
// in one for each of its own, and hardly anybody from the outermost: so whoever has queued long goes before who has queued less.
float standsBefore(const ScenarioSim::Impl::Agent& asking, const ScenarioSim::Impl::Agent& driver) {
    if (std::max(asking.queueTime, driver.queueTime) < kLongQueue) return kPushesInAfter;
    return asking.queueTime > driver.queueTime ? 0 : 4 * kPushesInAfter;
}

}  // namespace

float ScenarioSim::Impl::restOfLane(const Agent& agent, int lane) {
    const int dir = agent.dirSign > 0 ? 1 : -1;
    const float rest = std::max(restOfRoad(agent), 0.f);
    const float open = openAhead(map.road(agent.road)->profile, lane, agent.s, dir, rest);
    if (open < rest) return open;
    if (!trafficLane(map.road(agent.road)->profile.lanes[lane])) return kNever;  // at the node everybody finds a way for bicycles
    const float beyond = openBeyondNode(map, geo, router, {agent.road, lane, dir});
    const bool knowsItsWay = agent.takeRoad || !agent.route.empty();
    return beyond > 0 && knowsItsWay ? kNever : rest + beyond;
}

bool ScenarioSim::Impl::laneEndsAhead(Agent& agent) {
    if (agent.endRoad != agent.road || agent.endLane != agent.laneToBe()) {
        agent.endRoad = agent.road;
        agent.endLane = agent.laneToBe();
        const float rest = restOfLane(agent, agent.endLane);
        agent.laneEnds = rest < kNever;
        agent.laneEnd = agent.s + agent.dirSign * rest;
        agent.endGoal = -1;
    }
    return agent.laneEnds;
}

// The nearest lane that leads on, else the one that goes on the longest; its own when there is none better.
int ScenarioSim::Impl::laneToGoOnIn(const Agent& agent) {
    const Profile& profile = map.road(agent.road)->profile;
    const int own = agent.laneToBe();
    int best = own;
    float furthest = restOfLane(agent, own);
    const auto nearer = [&](int lane) { return std::abs(lane - own) < std::abs(best - own); };
    for (const int side : {-1, 1})
        for (int lane = openLaneBeside(profile, own, side, agent.s); lane >= 0;
             lane = openLaneBeside(profile, lane, side, agent.s)) {
            const float rest = restOfLane(agent, lane);
            if (rest < furthest || (rest == furthest && !nearer(lane))) continue;
            furthest = rest;
            best = lane;
        }
    return best;
}

// Nothing as long as it need not look for a gap. Scenario actors wait with it as long as they can, for their events may have
// other plans.
ScenarioSim::Impl::WayOut ScenarioSim::Impl::wayOutOfLane(Agent& agent) {
    const Road* road = map.road(agent.road);
    const int own = agent.laneToBe();
    if (!road || own < 0 || own >= laneCount(road->profile)) return {};
    if (!trafficOrBikeLane(road->profile.lanes[own])) return {};
    if (!laneEndsAhead(agent)) return {};

    const float rest = (agent.laneEnd - agent.s) * agent.dirSign, way = kChangeTime * agent.speed;
    if (rest > std::max(kEarly * way * static_cast<float>(laneCount(road->profile)), kLookForGap)) return {};
    if (agent.endGoal < 0) agent.endGoal = laneToGoOnIn(agent);
    const int goal = agent.endGoal, side = goal < own ? -1 : 1;
    if (goal == own) return {};
    WayOut out{.next = openLaneBeside(road->profile, own, side, agent.s), .rest = rest};
    if (out.next < 0) return {};
    for (int lane = own; lane >= 0 && lane != goal; lane = openLaneBeside(road->profile, lane, side, agent.s)) ++out.lanes;
    const float needed = static_cast<float>(out.lanes) * way;
    return rest > (agent.traffic ? std::max(kEarly * needed, kLookForGap) : needed) ? WayOut{} : out;
}

void ScenarioSim::Impl::leaveEndingLane(int i) {
    Agent& agent = agents[i];
    agent.laneRest = kNever;
    agent.asksInto = -1;
    const bool changes = agent.targetLane >= 0;
    if (!agent.active || agent.pedestrian || agent.object || !agent.onLane() || (changes && !agent.traffic)) return;
    const WayOut out = wayOutOfLane(agent);
    if (out.lanes == 0) return;

    // Whoever has several lanes to cross waits earlier, for the next lane ends, too.
    const float untilWait = out.rest - agent.halfLength - static_cast<float>(out.lanes) * kRoomToChange;
    if (changes) {
        const float untilDone = (1 - agent.laneT) * agent.laneTime * kCrawling + kAtItsEnd;
        agent.laneRest = std::max(untilWait, untilDone);
        return;
    }
    const float way = kChangeTime * agent.speed;
    const bool last = !agent.traffic && out.rest < static_cast<float>(out.lanes) * way / 2;
    // In a queue it would stand in both lanes.
    const bool held = agent.traffic && agent.speed < kCrawling && leader(i).gap < kAtItsEnd;
    if (last || (!held && gapBeside(i, out.next, out.rest < way || agent.stillTime > kPushesInAfter))) {
        startLaneChange(agent, out.next, std::clamp(out.rest / std::max(agent.speed, 1.f), kShortestChange, kChangeTime));
        agent.turn = agent.then = {};
    } else if (agent.traffic) {
        agent.laneRest = std::max(untilWait, 0.f);
        agent.asksInto = out.next;
    }
}

// Whether somebody can move over without making others brake hard. Whoever has no way left, or has waited long, is let in.
bool ScenarioSim::Impl::gapBeside(int i, int lane, bool pushes) const {
    const Agent& agent = agents[i];
    for (size_t j = 0; j < agents.size(); ++j) {
        const Agent& other = agents[j];
        if (static_cast<int>(j) == i || !bodies[j].present) continue;
        float ahead = 0;  // m along the road
        if (other.onLane() && other.road == agent.road && (other.lane == lane || other.targetLane == lane)) {
            ahead = (other.s - agent.s) * agent.dirSign;
            const bool behind = ahead < 0 && std::abs(other.t - agent.t) < agent.halfWidth + other.halfWidth;
            if (behind && other.targetLane >= 0) continue;  // it is no further with its own change of lanes
        } else if (other.turn.road == agent.road && other.turn.lane == lane && (other.onLane() || other.onJunction)) {
            const RoadAhead coming = wayAhead(other)[1];
            ahead = (coming.s - agent.s) * agent.dirSign - coming.offset;
        } else {
            continue;
        }
        const float gap = std::abs(ahead) - agent.halfLength - other.halfLength;
        if (ahead < 0 && gap > 0 && other.waitsFor == i) continue;  // it stands there to let us in
        const float closing = std::max(ahead > 0 ? agent.speed - other.speed : other.speed - agent.speed, 0.f);
        const float needed = pushes ? kTightGap : kLeastGap + kReaction * (ahead > 0 ? agent.speed : other.speed);
        float braking = kOthersBraking;  // with which they meet at one speed
        if (ahead < 0 && agent.traffic) braking = kOwnAccel + (pushes ? kPushedBraking : kOthersBraking);
        if (gap < needed + closing * closing / (2 * braking)) return false;
    }
    return true;
}

void ScenarioSim::Impl::findComingOver() {
    comingOver.clear();
    for (size_t i = 0; i < agents.size(); ++i) {
        const Agent& agent = agents[i];
        const bool asks = agent.asksInto >= 0 && agent.laneRest < kAtItsEnd;
        if (agent.present() && agent.onLane() && (agent.targetLane >= 0 || asks)) comingOver.push_back(static_cast<int>(i));
    }
}

// Drivers stay behind a vehicle that is moving into their lane. Where lanes merge in a queue, each lets one in.
ScenarioSim::Impl::Leader ScenarioSim::Impl::letIn(const Agent& agent) const {
    Leader next;
    if (!agent.onLane()) return next;
    for (const int j : comingOver) {
        const Agent& other = agents[j];
        const bool changes = other.targetLane >= 0;
        if (other.road != agent.road || (changes ? other.targetLane : other.asksInto) != agent.laneToBe()) continue;
        if (!changes && other.stillTime <= standsBefore(other, agent)) continue;
        const float gap = (other.s - agent.s) * agent.dirSign - agent.halfLength - other.halfLength;
        const float stops = changes ? 0 : agent.speed * agent.speed / (2 * kOthersBraking);
        if (gap > stops && gap < next.gap) next = {gap, other.speed, j, Wait::GivesWay};
    }
    return next;
}
