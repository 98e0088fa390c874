#pragma once
// Exits and entrances of an OpenDRIVE file, which become lane splits of the map. Private to this folder.
// `made` are the map's roads, in their order.

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "formats/opendrive/odr_import_road.h"
#include "model/network.h"

using LinkedRoads = std::pair<std::string, std::string>;  // the roads at the ends of a connecting one

// Where roads meet without connecting roads, the lanes of the widest one go on in the others. As branches of a lane split
// these begin where the file has them, instead of coming from the middle of the widest road.
bool splitAtDirectJunction(Network& map, const std::vector<OdrMadeRoad>& made, uint32_t node);

// A junction whose roads only lead each lane on, as at most exits and entrances, is one too: nobody crosses or waits there.
bool splitAtExit(Network& map, std::vector<OdrMadeRoad>& made, uint32_t node, const std::vector<LinkedRoads>& connections);
