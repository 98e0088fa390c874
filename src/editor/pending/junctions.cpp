// Not there yet.

#include "editor/overlay/map_pen.h"

void drawStructureMarks(const MapPen&) {}
