#pragma once
// What brushes and drawing tools show at the pointer, such as their reach.

#include "editor/editor.h"
#include "editor/overlay/screen_view.h"

void drawToolMarks(const Editor& editor, const ScreenView& view, ImDrawList* list);
