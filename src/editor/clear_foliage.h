#pragma once
// Trees and bushes make way for roads. Those stay that a high bridge passes over, or a tunnel below; and all other models.

#include <cstdint>
#include <vector>

class Editor;
struct Network;

// For some new roads.
void clearFoliage(Editor& editor, const std::vector<uint32_t>& roads);

// For an edit of the roads at these nodes, ascending: those fall that it brought onto a road, or from its verge onto its lanes.
void clearFoliageAfter(Editor& editor, const Network& before, const std::vector<uint32_t>& nodes);
