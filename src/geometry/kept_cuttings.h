#pragma once
// Which cuttings stay when ground is shaped. Walls hold the hill over a tunnel and the streets above; where nothing of that
// stands near, the ground comes down to the road.

#include <vector>

#include "geometry/geo_cache.h"

// What is left of the given ones, in their order.
std::vector<Cutting> keptCuttings(const Network& map, const GeoCache& built, const std::vector<Cutting>& cuttings);
