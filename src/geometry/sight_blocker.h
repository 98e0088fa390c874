#pragma once
// Something solid that hides traffic from a driver, such as a house: an upright box.

#include <glm/vec2.hpp>

struct SightBlocker {
    glm::vec2 centre{0};   // (x, z)
    glm::vec2 axis{1, 0};  // unit vector along its length
    float halfLength = 0, halfWidth = 0;
    float bottom = 0, top = 0;
};
