#pragma once
// The handles of roads on the map: nodes, curve points, and the arrows of the selected one.

#include <imgui.h>

#include "editor/editor.h"
#include "editor/overlay/screen_view.h"

// What is under the pointer, where a click would act on it.
ImU32 hoverColour(const Editor& editor);

void drawRoadPoints(const Editor& editor, const ScreenView& view, ImDrawList* list);
