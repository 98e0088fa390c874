#pragma once

#include "geometry/geo_cache.h"
#include "model/network.h"

// Levels thin ridges over tunnels, and lays a little more ground where their crown lies at the grass or just above it. Tubes that
// stand out by more stay bare: they are portals. No other road is buried. `built` holds the map's present tunnels and roads.
void coverTunnels(Network& map, const GeoCache& built);
