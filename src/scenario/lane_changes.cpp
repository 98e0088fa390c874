#include "scenario/lane_changes.h"

#include <glm/geometric.hpp>

#include "scenario/scenario_run.h"

int lanesToLeft(const Network& map, const Scenario& scenario, int event) {
    const ScenarioEvent& e = scenario.events[event];
    const ScenarioActor& actor = scenario.actors[e.actor];
    int from = actor.lane;
    for (int i = 0; i < event; ++i) {
        const ScenarioEvent& earlier = scenario.events[i];
        if (earlier.actor == e.actor && earlier.action == ScenarioEvent::Action::ChangeLane) from = earlier.lane;
    }
    const Road* road = map.road(actor.road);
    const bool onLane = road && actor.lane >= 0 && actor.lane < laneCount(road->profile);
    const bool againstRoad = onLane && road->profile.lanes[actor.lane].dir < 0;
    return againstRoad == actor.reverse ? from - e.lane : e.lane - from;
}

float sideOnItsRoad(const Network& map, const GeoCache& geo, const Scenario& scenario, int event) {
    const int actor = scenario.events[event].actor;
    Scenario alone = scenario;
    alone.traffic.vehicles = 0;
    ScenarioSim sim(map, geo, alone);
    const auto drivenAlong = [&] {
        const ActorFrame& frame = sim.actors()[actor];
        const RoadGeo* road = geo.road(frame.road);
        return road && glm::dot(frame.dir, road->curve.at(frame.s).dir) > 0;
    };
    const bool before = drivenAlong();
    for (int steps = runSteps(scenario.duration, kRunStep); steps > 0 && sim.fired(event) < 0; --steps) sim.step(kRunStep);
    return sim.actors()[actor].road != scenario.actors[actor].road && drivenAlong() != before ? -1.f : 1.f;
}
