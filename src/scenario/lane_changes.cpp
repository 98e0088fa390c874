#include "scenario/lane_changes.h"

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
