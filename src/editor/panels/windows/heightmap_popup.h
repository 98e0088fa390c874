#pragma once
// Importing heights onto the open map: which height black and white stand for.

#include <string>

struct HeightmapPopup {
    bool heightmapPopupRequest = false;
    std::string heightmapPath;
    float heightmapBlack = 0, heightmapWhite = 100;  // m
    bool heightmapUseSidecar = true, heightmapPlaceRoads = true;
};
