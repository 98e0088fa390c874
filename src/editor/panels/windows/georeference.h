#pragma once
// Where the map lies on Earth.

#include <string>

class Editor;

struct GeoWindow {
    bool open = false;
    double convertLat = 0, convertLon = 0, convertEasting = 0, convertNorthing = 0;
};

std::string cursorCoordinates(Editor& editor);
