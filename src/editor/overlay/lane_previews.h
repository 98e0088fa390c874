#pragma once
// What the Lanes tool would do where the pointer is, drawn on the map.

struct MapPen;

void drawAreaDraft(const MapPen& pen);     // the outline that is being clicked
void drawLanePreviews(const MapPen& pen);  // of the tool's present mode
void drawJoinMark(const MapPen& pen);      // the road end chosen for a join
