#pragma once
// Importing heights onto the open map: which height black and white stand for.

#include <string>

struct HeightmapPopup {
    bool popupRequest = false;
    std::string path;
    float black = 0, white = 100;  // m
    bool useSidecar = true, placeRoads = true;
};
