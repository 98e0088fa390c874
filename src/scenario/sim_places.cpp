// Where agents are: from their lane to a position on the map, and from a position to the lane under it.

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include "model/plane.h"
#include "scenario/encounter.h"
#include "scenario/scenario_points.h"
#include "scenario/sim_state.h"

namespace {

constexpr float kOffRoadDistance = 40;  // m from a road's line, where no walker is on it
constexpr float kEdgeMargin = 0.2f;     // m beside a road that still count as on it
constexpr float kPastEnd = 1;           // m beyond a road's end that still count as on it

// Measured in plan, and 0 inside the box. As the box encloses the samples of the road's line, this
// serves as a cheap lower bound before the costlier search for the closest point.
float distanceTo(const ScenarioSim::Impl::RoadBox& box, const glm::vec2& p) {
    return glm::distance(p, glm::clamp(p, box.min, box.max));
}

}  // namespace

// A direction that is vertical or zero has no heading in plan, so the caller's fallback is
// returned instead of dividing by almost nothing.
glm::vec3 levelled(const glm::vec3& dir, const glm::vec3& otherwise) {
    const float length = glm::length(inPlan(dir));
    return length > 1e-5f ? glm::vec3(dir.x / length, 0, dir.z / length) : otherwise;
}

// Takes off whole segments until the distance falls within one: 5 m along segments of 3 m and 4 m
// leaves 2 m, half of the second. Distances beyond either end stop at that end. There must be at
// least one point, and dir has to hold a valid heading on entry, since it is kept where a segment
// has none.
glm::vec3 alongPolyline(const std::vector<glm::vec3>& points, float distance, glm::vec3& dir) {
    for (size_t i = 1; i < points.size(); ++i) {
        const glm::vec3 step = points[i] - points[i - 1];
        const float length = glm::length(step);
        if (distance <= length || i + 1 == points.size()) {
            dir = levelled(step, dir);
            return points[i - 1] + step * (length > 1e-6f ? std::clamp(distance / length, 0.f, 1.f) : 1.f);
        }
        distance -= length;
    }
    return points.back();
}

// On a junction or a path the position comes from crossJunction() or walk(), and the lane must not
// overwrite it.
void ScenarioSim::Impl::place(Agent& agent) const {
    if (agent.onJunction || agent.walking) return;
    const Road* road = map.road(agent.road);
    const RoadGeo* entry = geo.road(agent.road);
    const int lanes = road ? laneCount(road->profile) : 0;
    if (!entry || agent.lane < 0 || agent.lane >= lanes) {
        agent.active = false;
        return;
    }
    const float s = std::clamp(agent.s, 0.f, entry->curve.length);
    float t = road->profile.laneMiddle(agent.lane, s);
    if (agent.laneT < 1 && agent.targetLane >= 0 && agent.targetLane < lanes)
        t = glm::mix(t, road->profile.laneMiddle(agent.targetLane, s), taperAt(TaperShape::Smooth, agent.laneT));
    // Comes on top of the blend between lanes, so a drift left by an interrupted change fades out
    // while a new one runs.
    t += offset(agent);
    agent.t = t;
    const CurveSample frame = entry->curve.at(s);
    agent.pos = frame.pos + t * frame.side;
    agent.pos.y += road->profile.heightAt(s, t) + kActorLift;
    agent.dir = levelled(agent.dirSign * frame.dir, agent.dir);
}

// Built on first use and then kept. The boxes point into the map's roads and their geometry, so
// both have to stay where they are.
const std::vector<ScenarioSim::Impl::RoadBox>& ScenarioSim::Impl::boxes() {
    if (!roadBoxes.empty()) return roadBoxes;
    for (const Road& road : map.roads) {
        const RoadGeo* entry = geo.road(road.id);
        if (!entry || entry->curve.samples.empty() || road.profile.lanes.empty()) continue;
        RoadBox box{&road, entry, glm::vec2(INFINITY), glm::vec2(-INFINITY)};
        for (const CurveSample& sample : entry->curve.samples) {
            box.min = glm::min(box.min, inPlan(sample.pos));
            box.max = glm::max(box.max, inPlan(sample.pos));
        }
        roadBoxes.push_back(box);
    }
    return roadBoxes;
}

// The nearest road with a lane under the position: most often one close by. Without any, the agent still counts for its last
// lane.
void ScenarioSim::Impl::locate(Agent& agent) {
    agent.offLanes = true;
    // A hit counts only if it is within reach: one at 70 m in the 50 m pass may hide a nearer road
    // whose box was skipped at 60 m, so the wider pass searches afresh. The last pass ends the
    // search in any case.
    for (const float reach : {50.f, 500.f, INFINITY})
        if (locateWithin(agent, reach) <= reach) return;
}

float ScenarioSim::Impl::locateWithin(Agent& agent, float reach) {
    float best = INFINITY;
    std::vector<float> edges;
    for (const RoadBox& box : boxes()) {
        if (distanceTo(box, inPlan(agent.pos)) > std::min(reach, best)) continue;
        float distance = 0, t = 0;
        const float s = box.geo->curve.closest(agent.pos, &distance, &t);
        // Where roads cross above one another, the one on another level may be nearest in plan.
        const bool level = std::abs(box.geo->curve.at(s).pos.y - agent.pos.y) < kOtherLevel;
        if (distance > best || !level) continue;
        edgesAt(box.road->profile, s, edges);
        for (int lane = laneCount(box.road->profile) - 1; lane >= 0; --lane) {
            if (t < edges[lane] || t > edges[lane + 1]) continue;
            best = distance;
            agent.road = box.road->id;
            agent.lane = lane;
            agent.s = s;
            agent.t = t;
            // Beside the line the distance is about |t|; past its end the way beyond adds to it.
            // With t = 3 and 4 m past the end it is 5, more than 3 + 1, so the agent is off the
            // lanes.
            agent.offLanes = distance > std::abs(t) + kPastEnd;
            break;
        }
    }
    return best;
}

bool ScenarioSim::Impl::onRoad(const Agent& agent) {
    // Whoever drives is placed from its lane, so only walkers and the parked need the search.
    if (!agent.walking && !agent.parked) return true;
    for (const RoadBox& box : boxes()) {
        if (distanceTo(box, inPlan(agent.pos)) > kOffRoadDistance) continue;
        float distance = 0, t = 0;
        const float s = box.geo->curve.closest(agent.pos, &distance, &t);
        const Profile& profile = box.road->profile;
        if (distance <= kOffRoadDistance && t >= profile.edge(0, s) - kEdgeMargin &&
            t <= profile.edge(laneCount(profile), s) + kEdgeMargin)
            return true;
    }
    return false;
}

glm::vec3 ScenarioSim::Impl::farSide(const Agent& agent) const {
    const Road* road = map.road(agent.road);
    const RoadGeo* entry = geo.road(agent.road);
    if (!road || !entry) return agent.pos;
    const float s = std::clamp(agent.s, 0.f, entry->curve.length);
    const CurveSample frame = entry->curve.at(s);
    const float t = acrossRoad(road->profile, s, glm::dot(agent.pos - frame.pos, frame.side));
    return frame.pos + t * frame.side + glm::vec3(0, road->profile.heightAt(s, t) + kActorLift, 0);
}

// With fewer than two points the agent goes on as before. Otherwise the path replaces a junction
// crossing or a parked state.
void ScenarioSim::Impl::startPath(Agent& agent, std::vector<glm::vec3> points) const {
    if (points.size() < 2) return;
    agent.path = std::move(points);
    agent.pathLength = lengthOf(agent.path);
    agent.pathDist = 0;
    agent.walking = agent.pathLength > 0.05f;
    agent.onJunction = agent.parked = false;
    agent.left = {};
}
