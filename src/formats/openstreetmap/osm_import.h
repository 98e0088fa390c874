#pragma once
// OpenStreetMap: an exported area becomes a new map with roads, junctions, roundabouts, signals and speed signs.

#include <string>

#include "model/network.h"

struct OsmImportOptions {
    bool minorRoads = true;   // tracks, living streets and service roads too
    bool speedSigns = true;   // where the speed limit is known
    bool roundabouts = true;  // make one node of a roundabout, not a ring of roads
};

struct OsmImportStats {
    int roads = 0;
    int junctions = 0;  // nodes with three or more road ends, roundabouts aside
    int roundabouts = 0;
    int signalised = 0;
    int speedSigns = 0;
    double width = 0, height = 0;  // m, of the area, east to west and north to south
};

// Replaces the map, except for its lane presets. On failure nothing changes and `error` gets one sentence.
bool importOsm(Network& map, const std::string& path, const OsmImportOptions& options = {}, std::string* error = nullptr,
               OsmImportStats* stats = nullptr);
