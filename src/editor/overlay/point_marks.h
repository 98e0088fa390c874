#pragma once
// The handles of roads on the map: nodes, curve points, and the arrows of the selected one.

#include <imgui.h>

#include "editor/editor.h"
#include "editor/overlay/screen_view.h"

inline constexpr ImU32 kNeutralMark = IM_COL32(185, 188, 194, 255);  // under the pointer
inline constexpr ImU32 kDeleteMark = IM_COL32(255, 80, 70, 255);     // the same while the Delete tool is active
inline constexpr ImU32 kGoMark = IM_COL32(120, 255, 140, 255);       // what a click would make
inline constexpr ImU32 kDarkMark = IM_COL32(12, 12, 14, 255);
inline constexpr ImU32 kWhiteMark = IM_COL32(255, 255, 255, 255);

// What is under the pointer, where a click would act on it.
ImU32 hoverColour(const Editor& editor);

void drawRoadPoints(const Editor& editor, const ScreenView& view, ImDrawList* list);
