#pragma once
// What must be in order before an edit is shown: tunnels go on through the junctions that they reach, and lanes stay in line
// where roads join.

#include <cstdint>
#include <unordered_set>

#include "geometry/geo_cache.h"

// Where an edit has moved something, and tunnels were not looked at since.
struct DueTunnels {
    std::unordered_set<uint32_t> nodes;
    bool all = false;  // anywhere

    bool any() const { return all || !nodes.empty(); }
};

// Looks after what is marked in `built`, and marks what it changes. While points are dragged, tunnels can wait: they join `due`.
void updateJoinsAndTunnels(Network& map, GeoCache& built, DueTunnels& due, bool tunnelsLater = false);

// The same, and brings `built` up to date.
void rebuildWithUpkeep(Network& map, GeoCache& built);
