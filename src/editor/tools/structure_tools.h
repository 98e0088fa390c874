#pragma once
// Piers, barriers and tunnels: one click or two along a road.

#include <cstdint>

#include "editor/tool_table.h"
#include "model/network.h"

class Editor;

struct StructureTools {
    float pierSpacing = kUsualPierSpacing;  // m
    bool pierAtClick = false, pierFill = false;
    float newTunnelDiameter = 0;  // m, 0 = automatic
    BarrierKind barrierKind = BarrierKind::GuardRail;
    int barrierWhere = 0;  // 0 nearest edge, 1 both edges, 2 left, 3 right, 4 median, 5 nearest kerb
    bool barrierWholeRoad = true;
    float barrierInset = 0;  // m
};

struct StructureWork {
    bool infraPending = false;  // the first of two clicks is done
    uint32_t infraPendingRoad = 0;
    float infraPendingS = 0, infraPendingT = 0;
};

void pierToolInput(Editor& editor);
void barrierToolInput(Editor& editor);
void tunnelToolInput(Editor& editor);
void cancelSpan(Editor& editor);
KeptKeys keptWhileSpanning(const Editor& editor);
const char* pierHint(const Editor& editor);
const char* barrierHint(const Editor& editor);
const char* tunnelHint(const Editor& editor);
std::vector<Barrier> planBarriers(const Editor& editor, uint32_t road, float a, float b, float t);
std::vector<Curve> openParts(const Editor& editor, uint32_t road);
void uiPierPanel(Editor& editor);
void uiBarrierPanel(Editor& editor);
void uiTunnelPanel(Editor& editor);
