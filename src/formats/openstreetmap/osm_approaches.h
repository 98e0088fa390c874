#pragma once
// Who waits where the streets of an OpenStreetMap file meet, and what is painted there. `stretches` belong to the map's roads, in
// their order.

#include <vector>

#include "formats/openstreetmap/osm_file.h"
#include "formats/openstreetmap/osm_rings.h"
#include "formats/openstreetmap/osm_stretches.h"
#include "model/network.h"

// Traffic lights stand on the junction's node, or at the stop lines before it. Those on a ring belong to no other junction.
// Tells how many junctions got them.
int setSignals(Network& map, const OsmFile& file, const std::vector<OsmPlace>& places);

// On a ring that is made of streets traffic has priority.
void giveRingsPriority(Network& map, const std::vector<OsmStretch>& stretches);

// Crosswalks join sidewalks, and lines stop those who have to wait. Nobody walks across a motorway, its exits or a roundabout's
// ring, and on motorways traffic stops only at lights.
void paintApproaches(Network& map, const std::vector<OsmStretch>& stretches);
