#pragma once

#include <cstdint>
#include <vector>

#include "model/network.h"

class Editor;

// Sets how junctions are controlled, as one undo step, and makes room on the ground for the rings of new roundabouts. Returns
// whether anything changed.
bool controlJunctions(Editor& editor, const std::vector<uint32_t>& nodes, JunctionControl control);
