#pragma once
// Bodies as seen from above: do they touch, and how far apart are they? Points are (x, z).

#include <glm/vec2.hpp>
#include <glm/vec3.hpp>

struct PlanBox {
    glm::vec2 centre{0};
    glm::vec2 fwd{0, -1}, side{1, 0};  // unit vectors
    float halfLength = 0, halfWidth = 0;
};

// Of a body that stands at `pos` and heads along `dir`.
PlanBox boxAt(const glm::vec3& pos, const glm::vec3& dir, float halfLength, float halfWidth);

bool overlap(const PlanBox& a, const PlanBox& b);  // touching counts
// Whether they touch, now or later, when `b` moves against `a` at this speed.
bool wouldMeet(const PlanBox& a, const PlanBox& b, const glm::vec2& velocity);
float boxGap(const PlanBox& a, const PlanBox& b);  // m, 0 when they overlap
