#pragma once
// Rows of street lights and trees along a road and its lanes.

#include <glm/vec3.hpp>
#include <vector>

#include "model/network.h"

struct RowPlace {
    glm::vec3 foot;
    float radius;  // m, of the post or trunk
};

// Where all of them would stand along the road's surface between two stations if nothing were in the way.
std::vector<RowPlace> rowPlaces(const Terrain& ground, const Road& road, const Curve& curve, float s0, float s1);
