#pragma once
// How lanes and road paint look in drawings of a cross-section.

#include <imgui.h>

#include "model/vocabulary.h"

inline ImU32 laneColour(LaneType type) {
    const glm::vec3& c = laneInfo(type).swatch;
    return ImGui::ColorConvertFloat4ToU32(ImVec4(c.x, c.y, c.z, 1));
}

inline ImU32 paintColour(Marking marking) {
    return marking < Marking::SolidYellow ? IM_COL32(245, 245, 245, 255) : IM_COL32(245, 195, 40, 255);
}
