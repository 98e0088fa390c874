// Who lets whom go first at a junction. Only background vehicles do; actors follow their script.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "model/plane.h"
#include "scenario/signal_templates.h"
#include "scenario/sim_state.h"
#include "topology/right_of_way.h"

namespace {

constexpr float kComingWithin = 3;  // s
constexpr float kPatience = 10;     // s; who has waited longer goes next
constexpr float kLineMargin = 1;    // m before the junction
constexpr float kLookAhead = 5;     // m before braking begins
constexpr float kBraking = 2;       // m/s^2
constexpr float kLateBraking = 5;   // m/s^2; who would need more drives on
constexpr float kStanding = 0.5f;   // m/s
constexpr float kInTheWay = 2.2f;   // m between the paths of two bodies that touch
constexpr float kQueueGap = 2;      // m
constexpr float kQueueSpeed = 2;    // m/s

// How far along `a` the path `b` first comes into its way; -1 = never.
float meetingPlace(const std::vector<glm::vec3>& a, const std::vector<glm::vec3>& b) {
    for (const glm::vec3& point : b) {
        float length = 0, nearest = kInTheWay, place = -1;
        for (size_t i = 1; i < a.size(); ++i) {
            const float step = glm::distance(a[i - 1], a[i]);
            const SegmentPoint on = nearestOnSegment(inPlan(a[i - 1]), inPlan(a[i]), inPlan(point));
            if (on.distance < nearest) {
                nearest = on.distance;
                place = length + on.t * step;
            }
            length += step;
        }
        if (place >= 0) return place;
    }
    return -1;
}

// The lower goes first; among equals, who does not turn across oncoming traffic.
int rankOf(Node::Rule rule, bool turnsAcross) {
    switch (rule) {
        case Node::Rule::Priority:
            return turnsAcross ? 1 : 0;
        case Node::Rule::None:
            return turnsAcross ? 3 : 2;
        case Node::Rule::GiveWay:
            return turnsAcross ? 5 : 4;
        case Node::Rule::Stop:
            return turnsAcross ? 7 : 6;
    }
    return 0;
}

}  // namespace

const ScenarioSim::Impl::Priorities& ScenarioSim::Impl::prioritiesAt(uint32_t node) {
    const auto [entry, isNew] = priorities.try_emplace(node);
    Priorities& order = entry->second;
    if (!isNew) return order;
    const std::vector<LaneMove>& moves = router.moves(node);
    const uint8_t across = turnsAcrossOncoming(map);
    for (const LaneMove& move : moves) {
        order.rank.push_back(rankOf(approachRule(map, geo, node, move.fromRoad), move.kind & across));
        for (const LaneMove& other : moves) {
            order.meets.push_back(move.fromRoad == other.fromRoad ? -1 : meetingPlace(move.path, other.path));
            order.conflicts |= order.meets.back() >= 0;
        }
    }
    return order;
}

void ScenarioSim::Impl::findArrivals() {
    atJunctions.clear();
    for (size_t i = 0; i < agents.size(); ++i) {
        const Agent& agent = agents[i];
        if (!agent.present() || !agent.turn.move || !(agent.onLane() || agent.onJunction)) continue;
        if (agent.onJunction || restOfRoad(agent) < kComingWithin * std::max(agent.speed, kQueueSpeed))
            atJunctions.emplace_back(agent.turn.node, static_cast<int>(i));
    }
    std::sort(atJunctions.begin(), atJunctions.end());
}

// Whoever gets into each other's way: who is on the junction goes first, then who has waited long, then the rules decide, and
// among equals the nearer one.
bool ScenarioSim::Impl::goesFirst(const Priorities& order, size_t theirs, const Agent& other, size_t mine,
                                  const Agent& agent) const {
    const float meets = order.meets[theirs * order.rank.size() + mine];
    if (meets < 0) return false;
    const float soon = kComingWithin * std::max(other.speed, kStanding);
    if (other.onJunction) {
        const float until = meets - other.junctionDist;
        return until > -other.halfLength - kInTheWay && until < soon;
    }
    if (stopLineGap(other) < kNever) return false;  // a light keeps him
    if (other.turn.waited > std::max(kPatience, agent.turn.waited)) return true;
    if (agent.turn.waited > kPatience || other.speed < kStanding) return false;
    const float rest = restOfRoad(other);
    const std::pair theirTurn(order.rank[theirs], rest), ownTurn(order.rank[mine], restOfRoad(agent));
    return rest < soon && theirTurn < ownTurn;
}

// Whether there is room behind the junction, so that nobody has to stop on it.
bool ScenarioSim::Impl::exitIsFree(const Agent& agent) const {
    const Turn& turn = agent.turn;
    float room = kNever, needed = 2 * agent.halfLength + kQueueGap;
    for (const Body& other : bodies) {
        if (other.road != turn.road || !other.present || std::abs(other.t - turn.t) > kInTheWay) continue;
        if (other.toRoad >= 0)
            needed += 2 * other.halfLength + kQueueGap;
        else if (other.onLane && other.speed < kQueueSpeed)
            room = std::min(room, (other.s - turn.s) * turn.dir - other.halfLength);
    }
    return room > needed;
}

float ScenarioSim::Impl::giveWayGap(int i, float dt) {
    Agent& agent = agents[i];
    Turn& turn = agent.turn;
    if (agent.onJunction || !turn.move) return kNever;
    const float toLine = std::max(restOfRoad(agent) - agent.halfLength - kLineMargin, 0.f);
    const float toStop = agent.speed * agent.speed / 2;  // m, with 1 m/s^2
    if (toLine > toStop / kBraking + kLookAhead || toLine + kLineMargin < toStop / kLateBraking) return kNever;
    // On a road shorter than itself it would stand on the junction before.
    const RoadSpan span = drivableSpan(*geo.road(agent.road));
    const Priorities& order = prioritiesAt(turn.node);
    if (!order.conflicts || span.s1 - span.s0 < 2 * agent.halfLength || stopLineGap(agent) < kNever) return kNever;

    const LaneMove* first = router.moves(turn.node).data();
    bool waits = false;
    for (auto at = std::lower_bound(atJunctions.begin(), atJunctions.end(), std::pair(turn.node, 0));
         !waits && at != atJunctions.end() && at->first == turn.node; ++at) {
        const Agent& other = agents[at->second];
        const bool there = at->second != i && other.turn.move && other.turn.node == turn.node;  // not past it in this step
        waits = there && goesFirst(order, other.turn.move - first, other, turn.move - first, agent);
    }
    const bool blocked = !waits && turn.blocked < kPatience && !exitIsFree(agent);
    const float standing = agent.speed < kStanding ? dt : 0;
    turn.waited = waits ? turn.waited + standing : 0;
    turn.blocked += blocked ? standing : 0;
    return waits || blocked ? toLine : kNever;
}
