#pragma once
// A map with its geometry, ready to play scenarios on, and the smallest way to write one.

#include <vector>

#include "geometry/geo_cache.h"
#include "support/maps.h"

struct Stage {
    Network map;
    GeoCache geo;

    explicit Stage(Network network) : map(std::move(network)) {
        geo.gpu = false;
        geo.update(map);
    }
};

// A level road of one lane each way and one more eastwards (lanes 1 and 2), from west to east; x is the station.
inline Network longRoad(float length = 500) {
    Network map;
    const uint32_t west = map.addNode({0, 0, 0}), east = map.addNode({length, 0, 0});
    map.addRoad(west, east, lanesProfile({-1, 1, 1}));
    return map;
}

inline ScenarioActor actorAt(const Road& road, int lane, float s, float speed, ActorKind kind = ActorKind::Car) {
    ScenarioActor actor;
    actor.kind = kind;
    actor.road = road.id;
    actor.lane = lane;
    actor.s = s;
    actor.speed = speed;
    return actor;
}

// An event of the actor that starts at the time. The references stay good for the first few.
inline ScenarioEvent& addEvent(Scenario& scenario, int actor, ScenarioEvent::Action action, float time = 0) {
    scenario.events.reserve(16);
    ScenarioEvent& event = scenario.events.emplace_back();
    event.actor = actor;
    event.action = action;
    if (time > 0) event.when.emplace_back().value = time;
    return event;
}
