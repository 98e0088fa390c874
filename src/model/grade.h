#pragma once
// Slopes along a line of points.

#include <glm/vec3.hpp>
#include <vector>

// One slope from the first height to the last, over the way in plan.
void evenGrade(std::vector<glm::vec3>& points);
