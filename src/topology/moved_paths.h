#pragma once
// Drawn paths, and those of recorded cars, when whole streets are moved or turned.

#include "geometry/geo_cache.h"
#include "model/network.h"

// Where all roads under a path have been moved as one piece since `before`, it goes along. Any other stays as it is: to follow a
// single road would tear it. A path that the edit itself has moved is left alone. `built` holds the surfaces of either map.
void takePathsAlong(Network& map, const Network& before, const GeoCache& built);
