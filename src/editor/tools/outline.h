#pragma once
// An outline that the pointer draws on the ground, with corners at (x, z).

#include <algorithm>
#include <glm/geometric.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <vector>

inline constexpr float kClickReach = 4;  // px; a pointer that moved less has clicked, not dragged

// Leads the outline on to the pointer: a rectangle from where it was pressed, or a freehand line.
inline void extendOutline(std::vector<glm::vec2>& outline, const glm::vec3& press, const glm::vec3& cursor, bool freehand,
                          float cell) {
    const glm::vec2 a(press.x, press.z), b(cursor.x, cursor.z);
    if (!freehand)
        outline = {a, {b.x, a.y}, b, {a.x, b.y}};
    else if (outline.empty() || glm::distance(outline.back(), b) > std::max(0.5f * cell, 0.5f))
        outline.push_back(b);
}
