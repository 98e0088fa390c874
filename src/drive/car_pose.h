#pragma once
// Where the driven car stands and how large it is: what its physics and the world around it agree on.
//
// A heading of 0 points north, a growing one turns right.

#include <array>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>

#include "model/plane.h"

inline constexpr float kRideHeight = 0.2519f;                            // m, at which a car at rest stands above the ground
inline constexpr float kWheelbase = 2.7f;                                // m
inline constexpr float kTrack = 1.6f;                                    // m
inline constexpr float kHalfBodyLength = 2.42f, kHalfBodyWidth = 0.95f;  // m

// Front left, front right, rear left, rear right: metres to the right of the car's middle and ahead of it.
struct WheelPlace {
    float across, along;
};
inline constexpr std::array<WheelPlace, 4> kWheels = {
    {{-kTrack / 2, kWheelbase / 2}, {kTrack / 2, kWheelbase / 2}, {-kTrack / 2, -kWheelbase / 2}, {kTrack / 2, -kWheelbase / 2}}};

// How much of its way a value makes in `dt` that follows another at a rate, in 1/s.
inline float blend(float rate, float dt) { return 1 - std::exp(-rate * dt); }

struct CarPose {
    glm::vec3 pos{0};   // at ride height above the ground
    float heading = 0;  // rad

    glm::vec2 forward() const { return {std::sin(heading), -std::cos(heading)}; }  // (x, z)
    glm::vec2 right() const { return {std::cos(heading), std::sin(heading)}; }
    glm::vec2 plan() const { return inPlan(pos); }
    float ground() const { return pos.y - kRideHeight; }
    glm::vec2 at(float across, float along) const { return plan() + across * right() + along * forward(); }
};
