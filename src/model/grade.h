#pragma once
// Slopes along a line of points.

#include <glm/vec3.hpp>
#include <vector>

struct Curve;

// One slope from the first height to the last, over the way in plan.
void evenGrade(std::vector<glm::vec3>& points);

// The control points of a road that passes `lift` metres higher at a station, and is back at its own height as soon as a gentle
// slope allows. `curve` is the road's.
std::vector<glm::vec3> withRise(const std::vector<glm::vec3>& ctrl, const Curve& curve, float station, float lift);
