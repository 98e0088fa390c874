#pragma once
// What is drawn over the map, part by part. `map_overlay.cpp` has their order.

#include <cstdint>

class Editor;
struct ImDrawList;
struct MapPen;

void overlayLanes(Editor& editor, ImDrawList* list);  // lane_overlay.cpp
void drawLaneArrows(const Editor& editor, ImDrawList* list, uint32_t road, int lane, float s0, float s1, uint32_t colour,
                    float thickness);                         // lane_overlay.cpp
void drawStructureMarks(const MapPen& pen);                   // structure_marks.cpp
void drawTrafficMarks(const MapPen& pen);                     // traffic_marks.cpp
void overlayCompare(Editor& editor, ImDrawList* list);        // editor/panels/windows/compare.cpp
void overlayMeasure(Editor& editor, ImDrawList* list);        // measurements.cpp
void overlayCompass(Editor& editor, ImDrawList* list);        // compass.cpp
void overlayValidation(Editor& editor, ImDrawList* list);     // finding_marks.cpp
void overlaySemantics(Editor& editor, ImDrawList* list);      // editor/panels/windows/semantics_window.cpp
void overlayBoundary(Editor& editor, ImDrawList* list);       // boundary.cpp
void overlayObservability(Editor& editor, ImDrawList* list);  // traffic_view.cpp: what traffic does here
void overlayDirections(Editor& editor, ImDrawList* list);     // lane_directions.cpp
void overlaySpeedLimits(Editor& editor, ImDrawList* list);    // speed_limits.cpp
void overlayRoutes(Editor& editor, ImDrawList* list);         // route_lines.cpp
void overlayOdr(Editor& editor, ImDrawList* list);            // odr_overlay.cpp
void overlayScenario(Editor& editor, ImDrawList* list);       // scenario_overlay.cpp
