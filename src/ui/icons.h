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
    Count,  // stays the last
};

void drawIcon(ImDrawList* list, Icon icon, ImVec2 centre, float size, ImU32 colour, float lineWidth);

// The pictures of the editor's tools.
enum class ToolArt : int {
    Select,
    Roads,
    Prop,
    Terrain,
    Water,
    Foliage,
    Delete,
    Lanes,
    Piers,
    Barriers,
    Tunnels,
    Traffic,
    Scenarios,
    Count,  // stays the last
};

// `background` fills what is cut out of the picture.
void drawToolArt(ImDrawList* list, ToolArt art, ImVec2 centre, float size, ImU32 foreground, ImU32 background);

void drawSeverityMark(ImDrawList* list, ImVec2 centre, float radius, int severity, float alpha);

}  // namespace ui
