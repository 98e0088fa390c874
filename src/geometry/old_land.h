#pragma once
// The ground of a map as it was before roads were laid on it.

#include "geometry/new_land.h"
#include "geometry/road_net.h"
#include "model/terrain.h"

struct OldLand {
    Terrain land;
    bool guessed;  // what lies under the roads
};

// Fills the dams and cuts of the roads in from around. Where the ground has the hills of `likely`, if only higher or lower ones,
// they are known to run on under the roads. Only `where` that is new land it tells something.
OldLand landWithoutRoads(const Network& map, const RoadNet& net, const Terrain& likely, const NewLand& where);
