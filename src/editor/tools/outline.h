#pragma once
// An outline that the pointer draws on the ground, as a rectangle or freehand.

#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <vector>

class Editor;

// Where a tool keeps the outline in progress. Corners are (x, z).
struct OutlineDrag {
    bool& active;
    glm::vec2& pressPos;    // px
    glm::vec3& pressPoint;  // on the ground
    std::vector<glm::vec2>& outline;
};

enum class OutlineStep { None, Clicked, Drawn };

// One frame of drawing; `ground` is the place under the pointer, null when there is none. The last step leaves the outline to
// its tool.
OutlineStep drawOutline(const Editor& editor, OutlineDrag drag, const glm::vec3* ground, bool freehand);
