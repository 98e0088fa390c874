#pragma once
// What the Piers, Barriers and Tunnels tools have set up, and the stretch of road between two clicks that two of them ask for.

#include <cstdint>
#include <functional>

#include "editor/tool_table.h"
#include "model/network.h"

class Editor;

inline constexpr float kShortestTunnel = 4, kShortestBarrier = 1;  // m, made by hand

// Where the Barriers tool puts them, in the order of its panel.
enum class BarrierPlace : int { NearestEdge, BothEdges, LeftEdge, RightEdge, Median, NearestCurb };

struct StructureTools {
    float pierSpacing = kUsualPierSpacing;  // m
    bool pierAtClick = false, pierFill = false;
    float newTunnelDiameter = 0;  // m, 0 = automatic
    BarrierKind barrierKind = BarrierKind::GuardRail;
    BarrierPlace barrierWhere = BarrierPlace::NearestEdge;
    bool barrierWholeRoad = true;
    float barrierInset = 0;  // m
};

struct StructureWork {
    bool pending = false;  // the first of two clicks is done
    uint32_t pendingRoad = 0;
    float pendingS = 0, pendingT = 0;
};

void startSpan(Editor& editor, const Hit& road, const char* message);
bool cancelSpanByKey(Editor& editor);  // or by a right click
void cancelSpan(Editor& editor);
bool undoSpan(Editor& editor);
CapturedKeys spanKeys(const Editor& editor);

// Runs a fill over every road as one edit. Returns the sum of what `fill(road)` made.
int fillEveryRoad(Editor& editor, const std::function<int(uint32_t)>& fill);
