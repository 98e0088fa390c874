#pragma once
// Ways are cut wherever a tag changes, be it the street's name, and so one street comes in many pieces. Here they become roads as
// long as the street stays the same.

#include <cstdint>
#include <unordered_set>
#include <vector>

#include "formats/openstreetmap/osm_file.h"
#include "formats/openstreetmap/osm_levels.h"
#include "model/network.h"

// What a road of the map has from its way.
struct OsmStretch {
    const OsmWay* way = nullptr;
    OsmLevel level;
    bool first = false, last = false;  // whether the road's start begins its way, and its end ends it
};

// Joins the roads of a flat map that go on from each other at nodes without a junction. `stretches` belong to the roads, in their
// order. A piece too short to show a cross-section of its own takes that of its neighbour.
void joinStretches(Network& map, std::vector<OsmStretch>& stretches);

// Takes roads, by their place in the list, and nodes out of the map.
void removeRoadsAndNodes(Network& map, std::vector<OsmStretch>& stretches, const std::vector<bool>& roads,
                         const std::unordered_set<uint32_t>& nodes);
