#pragma once
// OpenDRIVE: the roads of a file become a new map, with their lanes, markings, speed limits, junctions and signs.

#include <string>

#include "model/network.h"

struct OdrImportStats {
    int roads = 0, junctions = 0;
    int skipped = 0;                  // roads of the file that are none on the map
    int lights = 0, roundabouts = 0;  // junctions of the file that lost this control
    int tunnels = 0;                  // of the file; the map gets none
    double movedX = 0, movedY = 0;    // m east and north that the map was moved by, when nothing on it tells
    bool unplaced = false;            // the file says where on Earth it lies, but in a way that is not known here
};

// "moved by 5 m east and 3 m north: the file's coordinate system is not known here"; empty when the map has its place.
std::string lostPlace(const OdrImportStats& stats);

// "2 roundabouts became plain junctions"; empty when none did.
std::string plainJunctions(const OdrImportStats& stats);

// "2 tunnels were left out: the Tunnels tool builds them"; empty when the file has none.
std::string lostTunnels(const OdrImportStats& stats);

// Replaces the map, except for its lane presets. On failure nothing changes and `error` gets one sentence.
bool importOpenDrive(Network& map, const std::string& path, std::string* error = nullptr, OdrImportStats* stats = nullptr);
