#pragma once

#include <glm/vec3.hpp>
#include <optional>

#include "model/curve.h"
#include "model/profile.h"

// The station at which a place lies over or under a road, or less than `beside` m from its edges; nothing elsewhere. A road that
// was widened to one side reaches farther from its line there.
std::optional<float> stationOn(const Curve& curve, const Profile& profile, const glm::vec3& place, float beside = 0);
