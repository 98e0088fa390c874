#pragma once
// Notes on the map: one box for each finding or selected junction that fits.

#include <cstdint>
#include <glm/vec2.hpp>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "validate/diagnostic.h"

class Editor;

struct MapCallout {
    std::string key;  // the same in every frame
    glm::vec2 anchor{0};
    int severity = 0;
    std::string text;
    std::vector<DiagFix> fixes;
    bool badge = false;  // of a junction
    bool expanded = false;
    uint32_t node = 0;
    glm::vec2 dir{0};  // from the anchor to the box
};

struct Callouts {
    std::vector<MapCallout> list;                            // of this frame
    std::vector<std::pair<std::string, glm::vec2>> markers;  // of findings
    std::string expanded, hovered;
    double hoveredTime = 0;
    std::map<std::string, glm::vec2> places;
};

void addCallout(Editor& editor, MapCallout callout);
void uiMapCallouts(Editor& editor);
bool markerClickInput(Editor& editor);
