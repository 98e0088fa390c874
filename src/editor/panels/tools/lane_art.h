#pragma once
// Small pictures of what the Lanes tool does: a road seen from above, with what changes in the accent colour.

#include <imgui.h>

enum class LaneArt : int {
    Pick,
    LaneEnds,
    LaneBegins,
    AddLane,
    TurnPocket,
    AdjustWidth,
    Exit,
    Entrance,
    LaneSplit,
    JoinRoadEnd,
    PaintLine,
    PaintedArea,
    Island,
    Count,  // stays the last
};

inline const ImVec2 kLaneArtSize(54, 36);  // px at an interface scale of 1

void drawLaneArt(ImDrawList* list, LaneArt art, ImVec2 origin, bool marked);
