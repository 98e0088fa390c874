#pragma once
// How imported roads lean in bends. Private to this folder.

#include "formats/opendrive/odr_import_road.h"
#include "model/network.h"

// Gives the map's road the banking that comes nearest to the file's superelevation.
void keepBanking(const Network& map, Road& road, const OdrMadeRoad& made);
