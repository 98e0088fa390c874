#pragma once

#include <cstdint>
#include <vector>

#include "model/profile.h"

class Editor;

struct ProfileEditing {
    int lane = 0;  // selected in every cross-section editor
    // While types are tried out: on which road, its lanes as the last choice left them, and the direction that each had before.
    uint32_t road = 0;
    std::vector<Lane> tried;
    std::vector<int> directions;
};

// `road`: a copy of a road's lanes, edited with undo; else a setting of the Roads tool.
bool uiProfileEditor(Editor& editor, Profile& profile, const char* id, bool road);
