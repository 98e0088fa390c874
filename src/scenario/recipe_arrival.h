#pragma once

#include "geometry/lane_connections.h"
#include "scenario/recipe.h"
#include "topology/movements.h"

// Another vehicle that comes to the ego's node.
struct Arrival {
    const char* name;
    const RoadEnd& end;  // where it comes from
    int lane;
    const LaneMove* move = nullptr;  // what it does at the node; null = whatever
    float beyond = 0;                // m that it drives there until it meets the ego
};

// Starts it so far back that it covers `distance` up to the node at its speed, on the roads that lead there where its own is too
// short. It drives more slowly where there are none; false when it would crawl.
bool addArrival(Recipe& recipe, const Arrival& arrival, float distance, float speed);
