#pragma once
// The inspectors of single elements that the Inspector window draws itself.

#include "editor/editor.h"

void inspectRoadPoint(Editor& editor, uint32_t node);             // where fewer than three roads meet
void inspectRoad(Editor& editor, uint32_t road, int curvePoint);  // -1 = none of its points is selected

void uiBulkInspector(Editor& editor);
void uiLaneInspector(Editor& editor, uint32_t road, int lane);
void uiLanesInspector(Editor& editor);
void uiAreaInspector(Editor& editor, Area& area);
void uiJoinSection(Editor& editor, uint32_t node);
void uiSplitInspector(Editor& editor, Node& node);
void uiRoadLine(Editor& editor, uint32_t road);
void uiPierInspector(Editor& editor, Pier& pier);
void uiTunnelInspector(Editor& editor, Tunnel& tunnel);
void uiBarrierInspector(Editor& editor, Barrier& barrier);
void uiSignInspector(Editor& editor, Sign& sign);
void uiIntersectionInspector(Editor& editor, Node& node);
void uiTrafficInspector(Editor& editor);
void uiTrafficConflicts(Editor& editor);
