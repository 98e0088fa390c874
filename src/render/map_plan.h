#pragma once
// A map's plan as a light drawing on paper: relief, water and roads, from the map alone.

#include <glm/vec2.hpp>

#include "render/image.h"

struct Network;
struct Terrain;

// A window onto the plan: the map's (x, z) in the picture's top left, and how many pixels a metre takes.
struct PlanView {
    glm::vec2 corner{0};
    float scale = 1;
};

// Fills the picture's rectangle from `topLeft` to `bottomRight` (pixels) with the ground, and draws the roads over it.
void drawGround(Image& image, const Terrain& terrain, const PlanView& view, const glm::ivec2& topLeft,
                const glm::ivec2& bottomRight);
void drawRoads(Image& image, const Network& map, const PlanView& view);
