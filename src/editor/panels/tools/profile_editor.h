#pragma once

class Editor;
struct Profile;

struct ProfileEditing {
    int lane = 0;  // selected in every cross-section editor
};

bool uiProfileEditor(Editor& editor, Profile& profile, const char* id, bool road);
