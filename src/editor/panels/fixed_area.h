#pragma once
// The bars and panels that frame the map: square, flat, and behind every other window.

#include <imgui.h>

inline constexpr ImGuiWindowFlags kFixedBar =
    ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoScrollbar | ImGuiWindowFlags_NoScrollWithMouse;

struct FixedArea {
    const char* name;
    ImVec2 pos, size;
    ImVec2 padding;
    ImVec4 background;
    ImGuiWindowFlags flags = kFixedBar;
    bool* open = nullptr;  // with a title: what its close box clears
};
void beginFixedArea(const FixedArea& area);  // `ImGui::End` follows
void startAtTop(int contents);               // of the panel just begun, when it shows something else than before
void edgeLine(ImVec2 from, ImVec2 to);       // between the area and its neighbour
