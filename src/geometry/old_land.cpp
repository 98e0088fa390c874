#include "geometry/old_land.h"
Terrain oldLand(const Network& map, const RoadNet&, const Terrain&) { return map.terrain; }
