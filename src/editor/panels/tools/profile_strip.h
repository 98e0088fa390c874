#pragma once
// The cross-section as a drawing in the present window. Its lane boundaries can be dragged, its lanes clicked.

#include "editor/editor.h"

// `editor` is the one whose map holds the profile, or null. `selected` is the lane that is marked, and gets the one that was
// clicked. Returns whether a width changed.
bool profileStrip(Editor* editor, Profile& profile, int& selected);

inline constexpr float kNarrowestLane = 0.2f, kWidestLane = 30;  // m that can be set by hand
