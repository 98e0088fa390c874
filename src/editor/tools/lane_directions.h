#pragma once
// The arrows and lines at a junction that show how its lanes are driven, and that change it when clicked.

#include <cstdint>
#include <glm/vec3.hpp>
#include <vector>

#include "editor/editor.h"
#include "topology/movements.h"

// The junctions whose directions are shown.
std::vector<uint32_t> directionNodes(const Editor& editor);

// An arrow along a lane at the road's end, in the direction of travel.
std::vector<glm::vec3> approachArrow(const Editor& editor, const RoadEnd& end, int lane);

bool trafficToolActive(const Editor& editor);
