#pragma once
// The halves of a divided street, and other streets side by side, are often drawn nearer to each other than their lanes are wide.
// Here they move apart until each has ground of its own.

#include <vector>

#include "formats/openstreetmap/osm_stretches.h"
#include "model/network.h"

// For a flat map whose roads have their final lanes. `stretches` belong to the roads, in their order: what passes over or under a
// street may lie above it. No place moves by more than 3 m.
void separateParallelRoads(Network& map, const std::vector<OsmStretch>& stretches);
