#pragma once
// A map on other hills: its roads follow the new land on slopes that can be driven, and bridges, ramps and tunnels stay what
// they were.

#include <optional>

#include "model/network.h"
#include "model/terrain.h"

// `land` takes the place of the map's ground and is shaped to the roads. Where it is the ground that was there, the roads stay as
// they are. What stands at a station keeps its place in plan. `bare`: the map's ground before roads shaped it, if that is known.
// Where a `StopScope` ends it early, the map is half done: throw it away.
void layOnLand(Network& map, Terrain land, const std::optional<Terrain>& bare = {});
