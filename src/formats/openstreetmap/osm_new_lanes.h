#pragma once
// Ways lie along the middle of the street. Where one has more lanes for a while, nothing in them tells which one is new.

#include <vector>

#include "formats/openstreetmap/osm_stretches.h"
#include "model/network.h"
#include "topology/lane_joins.h"

// A lane lies on the side of the exit or the side street that it leads to, or of the entrance that it comes from. Where there are
// some on both sides, it is one for turning across the traffic, and beyond the junction the outermost one ends. Where some lanes
// lie just opposite each other, those go on. `stretches` belong to the roads, in their order.
NewLaneSides newLaneSides(const Network& map, const std::vector<OsmStretch>& stretches, bool drivesLeft);
