#pragma once
#include "geometry/road_net.h"
// The ground as it was before roads were laid on it: their dams and cuts are filled in from around.
Terrain oldLand(const Network& map, const RoadNet& net, const Terrain& newLand);
