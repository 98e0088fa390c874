#include "scenario/lane_changes.h"

#include <cmath>
#include <glm/geometric.hpp>

namespace {

// 1 for who sets out along the road, -1 for who comes against it.
int wayOf(const Network& map, const ScenarioActor& actor) {
    const Road* road = map.road(actor.road);
    const bool onLane = road && actor.lane >= 0 && actor.lane < laneCount(road->profile);
    return (onLane && road->profile.lanes[actor.lane].dir < 0) != actor.reverse ? -1 : 1;
}

// Which way a lane of its road runs for an actor: 1 with it, -1 against it, 0 for neither, or no lane.
int runsFor(const Network& map, const ScenarioActor& actor, int lane) {
    const Road* road = map.road(actor.road);
    const bool exists = road && lane >= 0 && lane < laneCount(road->profile);
    return exists ? wayOf(map, actor) * road->profile.lanes[lane].dir : 0;
}

// The lane of its first road that an actor is in by then. Changes follow in the order of the list.
int laneBefore(const Scenario& scenario, int event) {
    const int actor = scenario.events[event].actor;
    int lane = scenario.actors[actor].lane;
    for (int i = 0; i < event; ++i) {
        const ScenarioEvent& earlier = scenario.events[i];
        if (earlier.actor == actor && earlier.action == ScenarioEvent::Action::ChangeLane) lane = earlier.lane;
    }
    return lane;
}

}  // namespace

int lanesToLeft(const Network& map, const Scenario& scenario, int event) {
    const ScenarioEvent& e = scenario.events[event];
    return wayOf(map, scenario.actors[e.actor]) * (laneBefore(scenario, event) - e.lane);
}

bool crossesCentre(const Network& map, const Scenario& scenario, int event) {
    const ScenarioEvent& e = scenario.events[event];
    const ScenarioActor& actor = scenario.actors[e.actor];
    return runsFor(map, actor, laneBefore(scenario, event)) * runsFor(map, actor, e.lane) < 0;
}

float movedAside(const Scenario& scenario, int event) {
    const ScenarioEvent& e = scenario.events[event];
    float from = 0;
    for (int i = 0; i < event; ++i) {
        const ScenarioEvent& earlier = scenario.events[i];
        if (earlier.actor == e.actor && earlier.action == ScenarioEvent::Action::MoveSideways) from = earlier.offset;
    }
    return std::abs(e.offset - from);
}

float sideOnItsRoad(const GeoCache& geo, const Scenario& scenario, const ScenarioRun& run, int event) {
    const int actor = scenario.events[event].actor;
    const auto drivenAlong = [&](const ActorFrame& frame) {
        const RoadGeo* road = geo.road(frame.road);
        return road && glm::dot(frame.dir, road->curve.at(frame.s).dir) > 0;
    };
    const ActorFrame &first = run.frames.front()[actor], &then = actorsBefore(run, event)[actor];
    return then.road != first.road && drivenAlong(then) != drivenAlong(first) ? -1.f : 1.f;
}

void keepSides(const Network& map, const Scenario& before, int actor, Scenario& scenario) {
    const ScenarioActor &was = before.actors[actor], &now = scenario.actors[actor];
    const int way = wayOf(map, now);
    const bool turned = way != wayOf(map, was);
    if (now.road == was.road && !turned) return;
    int lane = now.lane;
    for (int e = 0; e < static_cast<int>(scenario.events.size()); ++e) {
        ScenarioEvent& event = scenario.events[e];
        if (event.actor != actor) continue;
        if (event.action == ScenarioEvent::Action::MoveSideways && turned) event.offset = -event.offset;
        if (event.action != ScenarioEvent::Action::ChangeLane) continue;
        if (lane >= 0) lane -= way * lanesToLeft(map, before, e);
        const int like = runsFor(map, was, before.events[e].lane);
        if (like == 0 || runsFor(map, now, lane) != like) lane = -1;
        event.lane = lane;
    }
}
