#pragma once
// Two side streets that meet a street nearly opposite each other make one junction, though OpenStreetMap has a node for each.

#include <vector>

#include "formats/openstreetmap/osm_stretches.h"
#include "model/network.h"

// Joins such nodes of a flat map halfway between them, where no street has room between the two. `stretches` belong to the roads,
// in their order.
void joinTwinJunctions(Network& map, std::vector<OsmStretch>& stretches);

// Removes dead ends on which no car could stand beside the street that they leave.
void dropStubs(Network& map, std::vector<OsmStretch>& stretches);
