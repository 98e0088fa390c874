#pragma once
// The ground as it was before roads were laid on it.

#include "geometry/road_net.h"
#include "model/terrain.h"

// Fills the dams and cuts of the roads in from around. Where the map's ground has the hills of `likely`, with or without other
// heights, they run on under the roads.
Terrain landWithoutRoads(const Terrain& ground, const RoadNet& roads, const Terrain& likely);
