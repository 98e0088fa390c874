#pragma once
// How imported roads climb into their junctions. Private to this folder.

#include <vector>

#include "formats/opendrive/odr_made_road.h"
#include "model/network.h"

// The height of a junction at a place of the file: that of the connecting road which passes it most closely.
double heightBetween(const std::vector<const OdrRoad*>& connecting, const glm::dvec2& place);

// The map makes its roads nearly level at junctions. A file may have them so already, and ours have: this finds heights for a
// road's points with which its surface comes out as it was, however often a map leaves and comes back.
void keepClimbs(const Network& map, Road& road, OdrMadeRoad& made);
