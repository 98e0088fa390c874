#pragma once

class Editor;
struct Profile;

struct ProfileEditing {
    int lane = 0;  // selected in every cross-section editor
};

// `road`: a copy of a road's lanes, edited with undo; else a setting of the Roads tool.
bool uiProfileEditor(Editor& editor, Profile& profile, const char* id, bool road);
