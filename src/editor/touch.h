#pragma once
// Marking for rebuilding, beyond `Editor::touchRoad` and `Editor::touchNode`.

#include "editor/editor.h"
#include "model/terrain_sculpt.h"

void touchRoadsAt(Editor& editor, uint32_t node);  // every road there with its end nodes

// After another version of the map took the place of the one that was shown: marks what differs. A city is built in seconds,
// what one edit changed in no time. Returns whether it found any; what is never built, as a scenario, is none.
bool touchDifferences(Editor& editor, const Network& shown);

void applyTerrain(Editor& editor, const TerrainRegion& changed);

// The same within a stroke or drag, which has pushed its undo step by hand: what stands on the ground goes along, as in `edit`.
void strokeTerrain(Editor& editor, const TerrainRegion& changed);

// One step of a brush. Where the ground is fine, the sides of roads wait for the stroke's end: they take longer than a frame.
void brushTerrain(Editor& editor, const TerrainRegion& changed);
void endBrush(Editor& editor);

// The nodes that differ between two versions of the map, and those at the ends of roads that do.
std::vector<uint32_t> editedNodes(const Network& before, const Network& now);

// Whether two versions of the map are equal in all that can be edited.
bool sameMap(const Network& a, const Network& b);
