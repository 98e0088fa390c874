#pragma once

#include <glm/vec3.hpp>
#include <optional>

#include "model/curve.h"
#include "model/profile.h"

struct PlaceOnRoad {
    float s, lateral;
};

// Where on a road a place lies, seen from above, also if less than `beside` m from its edges; nothing elsewhere. A road that was
// widened to one side reaches farther from its line there.
std::optional<PlaceOnRoad> placeOnRoad(const Curve& curve, const Profile& profile, const glm::vec3& place, float beside = 0);
