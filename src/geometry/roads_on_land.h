#pragma once
// A map on other hills: its roads follow the new land on slopes that can be driven, and bridges, ramps and tunnels stay what
// they were.

#include "model/network.h"
#include "model/terrain.h"

// `land` takes the place of the map's ground and is shaped to the roads. What stands at a station keeps its place in plan.
void layOnLand(Network& map, Terrain land);
