#pragma once
// The program's own vector icons and tool pictures: one family, drawn as strokes at any size.

#include <imgui.h>

namespace ui {

enum class Icon : int {
    Plus,
    Open,
    Home,
    Map,
    Project,
    Settings,
    Info,
    Search,
    Back,
    Delete,
    Recover,
    Leave,
    Dice,
    Edit,
    Copy,
    Eye,
    Tick,
    LanePick,
    Road,
    Car,
    Terrain,
    Water,
    Tree,
    View3D,
    Grid,
    Angle,
    Undo,
    Redo,
    Up,
    Down,
    Junction,
    Wrench,
    SwapDirection,
    NotAllowed,
    Ruler,
    History,
    Layers,
    Palette,
    Compare,
    Play,
    SelfTest,
};
inline constexpr int kIconCount = 41;

void drawIcon(ImDrawList* list, Icon icon, ImVec2 centre, float size, ImU32 colour, float lineWidth);

// 0 Select, 1 Roads, 2 Prop, 3 Terrain, 4 Water, 5 Foliage, 6 Delete, 7 Lanes, 8 Piers, 9 Barriers, 10 Tunnels, 11 Traffic,
// 12 Scenarios. `background` fills what is cut out of the picture.
void drawToolArt(ImDrawList* list, int art, ImVec2 centre, float size, ImU32 foreground, ImU32 background);

void drawSeverityMark(ImDrawList* list, ImVec2 centre, float radius, int severity, float alpha);

}  // namespace ui
