#pragma once

#include "geometry/geo_cache.h"
#include "model/network.h"

// What traffic needs of the derived geometry, without surfaces: junctions of three or more roads are squares that reach
// `trim` m into each.
GeoCache laneGeometry(const Network& map, float trim = 10);
