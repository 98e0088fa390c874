#pragma once

#include <glm/vec2.hpp>
#include <vector>

// Where a river through the clicked points runs: in smooth bends, with so many points that its water follows the ground.
std::vector<glm::vec2> riverCourse(const std::vector<glm::vec2>& clicked);
