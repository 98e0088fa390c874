#pragma once
// Removing and rearranging what is selected.

#include <cstdint>
#include <vector>

#include "editor/editor_types.h"

class Editor;

void deleteHit(Editor& editor, const Hit& hit);
void deleteSelection(Editor& editor);
void deletePoints(Editor& editor, std::vector<Sel> points);
void reverseRoad(Editor& editor, uint32_t road);
void detachNode(Editor& editor, uint32_t node);
bool dissolveNode(Editor& editor, uint32_t node);
void setApproachFlags(Editor& editor, uint32_t node, int kind, bool on);
