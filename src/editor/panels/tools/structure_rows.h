#pragma once
// Rows that the panels and inspectors of piers, barriers, tunnels and traffic share.

#include <algorithm>
#include <cstdint>
#include <vector>

#include "editor/editor.h"

// Two buttons side by side, of which one is on. Returns whether the other one was chosen.
bool switchButtons(const char* first, const char* second, bool& onFirst, const char* firstHelp = nullptr,
                   const char* secondHelp = nullptr);

void spanText(float s0, float s1);
void coverButton(Editor& editor, const char* label, uint32_t road, float& s0, float& s1);  // lets it cover its whole road
void elementButtons(Editor& editor, uint32_t road);  // an inspector's last row: after "Delete" its element is gone

bool selectedRoadButton(const Editor& editor, const char* label, uint32_t& road);

// Removes from the selected road what `list` holds on it.
template <class Element>
void removeFromRoad(Editor& editor, const char* label, std::vector<Element> Network::*list) {
    uint32_t road = 0;
    if (selectedRoadButton(editor, label, road))
        edit(editor,
             [&](Network& map) { std::erase_if(map.*list, [&](const Element& element) { return element.road == road; }); });
}
