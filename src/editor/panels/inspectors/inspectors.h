#pragma once
// What the Inspector window shows, a function for each kind of selection or part of one.

#include "editor/editor.h"

void uiRoadPointInspector(Editor& editor, uint32_t node);             // point_inspector.cpp: where fewer than three roads meet
void uiRoadInspector(Editor& editor, uint32_t road, int curvePoint);  // road_inspector.cpp: -1 = none of its points is selected

void uiBulkRoads(Editor& editor);                               // bulk_roads.cpp
void uiBulkInspector(Editor& editor);                           // bulk_points.cpp
void uiLaneInspector(Editor& editor, uint32_t road, int lane);  // lane_inspector.cpp
void uiLanesInspector(Editor& editor);                          // lane_inspector.cpp
void uiAreaInspector(Editor& editor, Area& area);               // area_inspector.cpp
void uiJoinSection(Editor& editor, uint32_t node);              // join_section.cpp
void uiSplitInspector(Editor& editor, Node& node);              // join_section.cpp
void uiRoadLine(Editor& editor, uint32_t road);                 // road_inspector.cpp: which of its lane boundaries lies there
void uiPierInspector(Editor& editor, Pier& pier);               // editor/panels/tools/pier_panel.cpp
void uiTunnelInspector(Editor& editor, Tunnel& tunnel);         // editor/panels/tools/tunnel_panel.cpp
void uiBarrierInspector(Editor& editor, Barrier& barrier);      // editor/panels/tools/barrier_panel.cpp
void uiSignInspector(Editor& editor, Sign& sign);               // sign_inspector.cpp
void uiIntersectionInspector(Editor& editor, Node& node);       // intersection_inspector.cpp
void uiTrafficInspector(Editor& editor);                        // traffic_inspector.cpp
void uiTrafficConflicts(Editor& editor);                        // traffic_conflicts.cpp
