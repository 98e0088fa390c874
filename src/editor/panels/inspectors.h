#pragma once
// The inspectors of single elements that the Inspector window draws itself.

#include "editor/editor.h"

void inspectRoadPoint(Editor& editor, uint32_t node);             // where fewer than three roads meet
void inspectRoad(Editor& editor, uint32_t road, int curvePoint);  // -1 = none of its points is selected
