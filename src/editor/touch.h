#pragma once
// Marking for rebuilding, beyond `Editor::touchRoad` and `Editor::touchNode`.

#include "editor/editor.h"
#include "model/terrain_sculpt.h"

void touchRoadsAt(Editor& editor, uint32_t node);  // every road there with its end nodes

void applyTerrain(Editor& editor, const TerrainRegion& changed);

// The same within a stroke or drag, which has pushed its undo step by hand: what stands on the ground goes along, as in `edit`.
void strokeTerrain(Editor& editor, const TerrainRegion& changed);

// One step of a brush. Where the ground is fine, the sides of roads wait for the stroke's end: they take longer than a frame.
void brushTerrain(Editor& editor, const TerrainRegion& changed);
void finishBrush(Editor& editor);
