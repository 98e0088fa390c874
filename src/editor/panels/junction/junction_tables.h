#pragma once
// Which road may be left for which at a node, and which approaches a signal phase serves: asked in the junction editor and in the
// Traffic tool's inspector.

#include "editor/editor.h"
#include "editor/panels/fields.h"

// Rows lead from a road, columns into one. Returns whether an edit was made; it is an undo step of its own.
bool movementTable(Editor& editor, uint32_t node);

// Of a phase's times, in s. Clearing is amber, and then red for all.
inline constexpr DragRange kGreenRange{0.2f, 1, 300}, kClearingRange{0.1f, 0, 20};

// A tick for a road in a phase of a node. An edit is an undo step of its own.
bool phaseRoadTick(Editor& editor, uint32_t node, size_t phase, uint32_t road, const char* label);
