// What a background vehicle looks at: whoever is ahead on the way that it is going to drive, and the bend of its next turn.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <optional>

#include "model/plane.h"
#include "scenario/encounter.h"
#include "scenario/sim_state.h"

namespace {

using Body = ScenarioSim::Impl::Body;
using Stretch = ScenarioSim::Impl::Stretch;

constexpr float kLookAhead = 120;     // m
constexpr float kStepMargin = 5;      // m that others may have moved since the bodies were sorted
constexpr float kSideMargin = 0.3f;   // m beside two bodies that pass each other
constexpr float kSameWay = 0.7f;      // cosine between headings
constexpr float kSlowingDown = 1.5f;  // m/s^2, before a turn
constexpr float kStanding = 0.5f;     // m/s

float passingWidth(const Body& a, const Body& b) { return a.halfWidth + b.halfWidth + kSideMargin; }

// Somebody in the way: how far from our middle to theirs, and how fast they go on.
struct InTheWay {
    float ahead = kNever, speed = 0;
};

// Who drives on the roads of the way, or comes onto them out of the junction before. Nothing when roads don't tell.
std::optional<InTheWay> leaderOnRoads(const std::array<Stretch, 2>& way, const Body& self, const Body& other) {
    if (!other.onLane && other.toRoad < 0) return {};
    for (const Stretch& stretch : way) {
        if (!stretch.road || stretch.road != other.road) continue;
        const bool inTheWay = std::abs(other.t - stretch.t) <= passingWidth(self, other);
        if (!inTheWay && !other.onLane) return {};
        const float ahead = stretch.offset + (other.s - stretch.s) * stretch.dir - std::max(other.toRoad, 0.f);
        if (!inTheWay || !(ahead > 0)) return InTheWay{};
        return InTheWay{ahead, other.dirSign == stretch.dir ? other.speed : 0};
    }
    return {};
}

// Straight ahead in plan: walkers, things beside the lanes, and vehicles on other roads as far as they are in the way.
InTheWay leaderInPlan(const Body& self, const Body& other) {
    const glm::vec2 to = inPlan(other.pos - self.pos);
    const float ahead = glm::dot(to, self.dir), aside = cross(self.dir, to);
    if (!(ahead > 0) || std::abs(aside) > passingWidth(self, other)) return {};
    const float sameWay = glm::dot(self.dir, other.dir);
    const InTheWay leader{ahead, std::max(sameWay, 0.f) * other.speed};
    const bool driving = other.onLane || other.toRoad >= 0;
    if (!driving) return leader;
    if (ahead < self.halfLength + other.halfLength) return {};  // side by side; to wait for each other would not end
    if (sameWay > kSameWay) return leader;
    if (sameWay < -kSameWay || other.onLane) return {};  // it keeps to its own side

    // Two who cross would wait for each other for ever, so the one further on goes first. Else it matters who is still there
    // when we come.
    if (self.toRoad >= 0 && self.toRoad <= other.toRoad) return {};
    const float sideways = cross(self.dir, other.dir) * other.speed;
    const float room = passingWidth(self, other) + other.halfLength;
    const float clearAfter = (room - std::copysign(1.f, sideways) * aside) / std::max(std::abs(sideways), 0.01f);
    return clearAfter < ahead / std::max(self.speed, kStanding) ? InTheWay{} : leader;
}

}  // namespace

std::array<Stretch, 2> ScenarioSim::Impl::wayAhead(const Agent& agent) const {
    const Turn& turn = agent.turn;
    std::array<Stretch, 2> way;
    if (!agent.onJunction) way[0] = {agent.road, agent.s, agent.t, agent.dirSign, 0};
    if (turn.road)
        way[1] = {turn.road, turn.s, turn.t, turn.dir,
                  turn.length + (agent.onJunction ? -agent.junctionDist : restOfRoad(agent))};
    return way;
}

ScenarioSim::Impl::Leader ScenarioSim::Impl::leader(int i) {
    const Agent& agent = agents[i];
    const Body& self = bodies[i];
    const std::array<Stretch, 2> way = wayAhead(agent);
    const uint32_t thenNode = agent.tooShort(agent.turn.room) ? agent.then.node : 0;
    Leader next;
    const float west = self.pos.x - kLookAhead - kStepMargin, east = self.pos.x + kLookAhead + kStepMargin;
    for (auto at = std::lower_bound(fromWest.begin(), fromWest.end(), std::pair(west, 0)); at != fromWest.end(); ++at) {
        if (at->first > east) break;
        const Body& other = bodies[at->second];
        const glm::vec3 to = other.pos - self.pos;
        if (to.x * to.x + to.z * to.z > kLookAhead * kLookAhead) continue;
        if (!other.present || &other == &self || at->second == agent.drivesThrough) continue;
        const uint32_t node = other.isOn(agent.turn.node) ? agent.turn.node : other.isOn(thenNode) ? thenNode : 0;
        const Passage theirs = node ? passageAt(agents[at->second], node) : Passage{};
        std::optional<InTheWay> onRoads;
        if (!theirs.there || theirs.dist > theirs.length) onRoads = leaderOnRoads(way, self, other);
        if (!onRoads && theirs.there) onRoads = InTheWay{leaderOnJunction(agent, agents[at->second], theirs), other.speed};
        if (!onRoads && std::abs(to.y) > kOtherLevel) continue;
        const InTheWay leader = onRoads ? *onRoads : leaderInPlan(self, other);
        const float gap = leader.ahead - self.halfLength - other.halfLength;
        if (gap < next.gap) next = {gap, leader.speed, at->second, onRoads && !theirs.there ? Wait::Behind : Wait::Crossed};
    }
    return next.gap < kLookAhead ? next : Leader{};
}

// Slowly enough for each turn, counting on gentle braking until there.
float ScenarioSim::Impl::bendSpeed(const Agent& agent) const {
    float speed = kNever;
    for (const Turn* turn : {&agent.turn, &agent.then}) {
        if (!turn->move) break;
        const float until = std::max(-passageAt(agent, turn->node).dist, 0.f);
        speed = std::min(speed, std::sqrt(turn->speed * turn->speed + 2 * kSlowingDown * until));
    }
    return speed;
}
