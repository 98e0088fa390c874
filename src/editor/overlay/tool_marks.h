#pragma once
// What the Roads, Terrain, Water and Foliage tools show at the pointer.

#include "editor/editor.h"
#include "editor/overlay/screen_view.h"

void drawToolMarks(const Editor& editor, const ScreenView& view, ImDrawList* list);
