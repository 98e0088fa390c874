#pragma once
// Signs make way for traffic.

#include "geometry/geo_cache.h"
#include "model/ids.h"
#include "model/network.h"

// Signs on which an edit of these nodes laid a junction, or the lanes of another road, go along their own road to where nothing
// is driven over. Those that somebody put there stay. `built` holds the surfaces of `map`. Returns whether there were any.
bool clearSigns(Network& map, const Network& before, GeoCache& built, const Ids& nodes);
