#pragma once
// The ground of a map as it was before roads were laid on it.

#include "geometry/road_net.h"
#include "model/terrain.h"

// Fills the dams and cuts of the roads in from around. Where the ground has the hills of `likely`, if only higher or lower ones,
// they run on under the roads.
Terrain landWithoutRoads(const Network& map, const RoadNet& net, const Terrain& likely);
