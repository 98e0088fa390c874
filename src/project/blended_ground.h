#pragma once
// Ground that was blended into the neighbouring maps, on a map whose roads stay where they are.

#include "geometry/geo_cache.h"
#include "model/network.h"
#include "model/terrain_sculpt.h"

// The map takes over `blended`, which differs from its own ground within `band` metres of its edges, inside `changed`. Wherever
// roads run, through tunnels and cuttings and under bridges, its own ground stays; but a road that was led up or down to the next
// map gets ground that fits it. `built` holds the map's surfaces.
void layBlendedGround(Network& map, Terrain blended, const TerrainRegion& changed, const GeoCache& built, float band);
