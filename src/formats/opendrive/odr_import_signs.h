#pragma once
// The signs of an OpenDRIVE file, and who waits or crosses at the junctions. Private to this folder.

#include <vector>

#include "formats/opendrive/odr_import_road.h"
#include "model/network.h"

// Whether the file tells where they are.
struct OdrCrossings {
    bool crosswalks = false, waitingLines = false;
};

OdrCrossings findCrossings(const OdrMap& file);

// At junctions, crosswalks and waiting lines lie where the file has them. In one that has none, people cross where there are
// sidewalks: no motorway gets a crosswalk at its exits.
void setCrosswalksAndStopLines(Road& road, const OdrMadeRoad& made, const OdrCrossings& inFile);

void addSigns(Network& map, const Road& road, const OdrMadeRoad& made, const MapStations& stations);

// Whoever meets a sign before a junction gives way there, as the file has it, and the others need not. `made` are the map's
// roads, in their order.
void setRulesFromSigns(Network& map, const std::vector<OdrMadeRoad>& made);
