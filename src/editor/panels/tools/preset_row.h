#pragma once
// One lane preset in the Roads tool's list: its name and its cross-section. Choosing it sets what new roads are drawn with.

class Editor;
struct Profile;

// `own` presets are the map's and can be removed with the row's "x". Returns true then: the list has changed.
bool presetRow(Editor& editor, const Profile& preset, int index, bool own);
