#pragma once
// OpenDRIVE: the roads of a file become a new map, with their lanes, markings, speed limits, junctions and signs.

#include <string>
#include <vector>

#include "model/network.h"

struct OdrImportStats {
    int roads = 0, junctions = 0;
    int skipped = 0;                // roads of the file that are none on the map
    double movedX = 0, movedY = 0;  // m east and north that the map was moved by, when nothing on it tells
    bool unplaced = false;          // the file says where on Earth it lies, but in a way that is not known here

    // Of the file, and not on the map:
    int lights = 0, roundabouts = 0;  // junctions that lost this control
    int looseLights = 0;              // traffic lights that stand at no junction
    int speeds = 0;                   // roads with more than one speed limit
    int sideRoads = 0;                // that join another road on its way
    int tunnels = 0, signs = 0, objects = 0;
};

// What the map lacks, for the user: "2 tunnels were left out: the Tunnels tool builds them".
std::vector<std::string> importNotes(const OdrImportStats& stats);

// Replaces the map, except for its lane presets. On failure nothing changes and `error` gets one sentence.
bool importOpenDrive(Network& map, const std::string& path, std::string* error = nullptr, OdrImportStats* stats = nullptr);
