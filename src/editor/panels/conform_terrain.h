#pragma once

#include <cstdint>
#include <vector>

class Editor;

// Brings the ground to just under the roads, as one undo step.
void conformTerrain(Editor& editor, const std::vector<uint32_t>& roads);
