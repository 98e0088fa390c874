#pragma once
// What a road's curve is drawn through. Who asks for curves again and again can tell by it which roads have changed.

#include <glm/vec3.hpp>
#include <optional>
#include <vector>

#include "model/network.h"

struct CurvePoints {
    std::vector<glm::vec3> points;
    std::optional<glm::vec3> before, after;  // points beyond the ends that shape the end tangents

    bool operator==(const CurvePoints&) const = default;
};

// On a flat map these alone decide the curve of a road without banking.
CurvePoints curvePoints(const Network& map, const Road& road);
