#pragma once
// How imported roads climb into their junctions. Private to this folder.

#include <vector>

#include "formats/opendrive/odr_import_road.h"
#include "model/network.h"

// The height of a junction at a place of the file: that of the connecting road which passes it most closely.
double heightBetween(const std::vector<const OdrRoad*>& connecting, const glm::dvec2& place);

// The map flattens its roads near junctions. Files that it exported are flat there already, and would be flattened twice. This
// finds the heights for a road's points from which the map's own flattening gives the file's surface.
void keepClimbs(const Network& map, Road& road, OdrMadeRoad& made);
