#pragma once
// What an OpenDRIVE file says and the map made from it doesn't. Private to this folder.

#include <cstdint>
#include <vector>

#include "formats/opendrive/odr_import.h"
#include "formats/opendrive/odr_import_road.h"

void countLosses(const OdrMap& file, OdrImportStats& stats);

// How often a road leads into another one at these nodes though the file has no way there. `made` are the map's roads, in their
// order.
int turnsAllowedAgain(const OdrMap& file, const Network& map, const std::vector<OdrMadeRoad>& made,
                      const std::vector<uint32_t>& junctions);
