#pragma once
// Junctions so near to each other that their surfaces overlap, as where two side streets meet a road nearly opposite.

#include <cstdint>
#include <vector>

#include "geometry/geo_cache.h"

// A road of at most this length can have the surfaces of both its junctions overlap, or each other's sidewalks.
inline constexpr float kLongestInCluster = 25;  // m

// Takes away what sidewalks, verges and kerbs of the given junctions, and of the short roads between them, lie on carriageways of
// the others. Needs the meshes of all roads and junctions around them.
void clearCarriageways(GeoCache& cache, const Network& map, const Network::IndexScope& index, const std::vector<uint32_t>& nodes,
                       const std::vector<uint32_t>& roads);
