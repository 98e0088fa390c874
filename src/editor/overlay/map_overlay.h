#pragma once
// What is drawn over the map, in its order.

#include <cstdint>

class Editor;
struct ImDrawList;

void overlayLanes(Editor& editor, ImDrawList* list);
void drawLaneArrows(const Editor& editor, ImDrawList* list, uint32_t road, int lane, float s0, float s1, uint32_t colour,
                    float thickness);
void overlayCompare(Editor& editor, ImDrawList* list);
void overlayMeasure(Editor& editor, ImDrawList* list);
void overlayCompass(Editor& editor, ImDrawList* list);
void overlayValidation(Editor& editor, ImDrawList* list);
void overlaySemantics(Editor& editor, ImDrawList* list);
void overlayBoundary(Editor& editor, ImDrawList* list);
void overlayObservability(Editor& editor, ImDrawList* list);
void overlayDirections(Editor& editor, ImDrawList* list);
void overlaySpeedLimits(Editor& editor, ImDrawList* list);
void overlayRoutes(Editor& editor, ImDrawList* list);
void overlayOdr(Editor& editor, ImDrawList* list);
void overlayScenario(Editor& editor, ImDrawList* list);
