#pragma once
// Where the map lies on Earth.

#include <string>

#include "model/network.h"

class Editor;

struct GeoWindow {
    bool open = false;
    double convertLat = 0, convertLon = 0, convertEasting = 0, convertNorthing = 0;
    GeoOrigin beforeZone;  // what the map had when the field of the zone was taken up
};

std::string cursorCoordinates(Editor& editor);
