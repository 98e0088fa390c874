#pragma once
// Marks of the Traffic tool.

#include "editor/overlay/map_pen.h"

// What the Traffic tool has selected, and what the row under the pointer in its inspector stands for.
void drawTrafficMarks(const MapPen& pen);
