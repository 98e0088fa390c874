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

// One frame of drawing; `ground` is the place under the pointer, null when there is none.
void drawOutline(const Editor& editor, OutlineDrag drag, const glm::vec3* ground, bool freehand);

// Once the button is up: whether it drew an outline. Otherwise it has only clicked.
bool outlineDrawn(const Editor& editor, const OutlineDrag& drag, bool freehand);
