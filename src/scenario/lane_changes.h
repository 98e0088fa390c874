#pragma once
// What a scenario's changes of lane come to for the driver.

#include "geometry/geo_cache.h"
#include "model/network.h"
#include "scenario/scenario_run.h"

// How many lanes to the left, as the driver sees it, a change of lane takes its actor. Changes follow in the order of the list.
int lanesToLeft(const Network& map, const Scenario& scenario, int event);
// Whether it leads between lanes of opposite directions, as overtaking on a narrow road does.
bool crossesCentre(const Network& map, const Scenario& scenario, int event);

// m that a move sideways leads over: back to the middle of the lane, too. Moves follow in the order of the list, the first from
// the middle.
float movedAside(const Scenario& scenario, int event);

// A move sideways counts to the right on the road on which its actor starts, but files count on the road on which it happens.
// What turns one into the other: -1 where the actor of the run drives the two roads in opposite directions.
float sideOnItsRoad(const GeoCache& geo, const Scenario& scenario, const ScenarioRun& run, int event);

// After an actor was put elsewhere: on another road, or the other way along its own, its changes of lane and moves sideways go to
// the driver's side that they went to before. A change that would lead anywhere but into a lane like the old one names none.
void keepSides(const Network& map, const Scenario& before, int actor, Scenario& scenario);
