#pragma once
// Trees and bushes make way for roads.

#include <cstddef>

#include "geometry/geo_cache.h"
#include "model/ids.h"
#include "model/network.h"

// Fells those on which an edit laid some of these roads. They stay where a high bridge passes over them, or a tunnel below, and
// where somebody planted them on a road. `built` holds the surfaces of `map`. Returns how many it felled.
size_t fellTrees(Network& map, const Network& before, const GeoCache& built, const Ids& roads);
