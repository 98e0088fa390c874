#pragma once
// How many roads may meet at a real junction, and how large that makes a roundabout.

#include <cstddef>
#include <cstdint>
#include <numbers>

struct Network;

// With more, connections and their conflicts grow beyond what memory holds: lanes lead through only where set by hand.
inline constexpr size_t kMostArms = 64;

// The least radius of a ring on whose outer edge approaches take so many metres in all.
inline float ringRadiusFor(float metres) {
    constexpr float kUsableTurn = 1.8f * std::numbers::pi_v<float>;  // rad of the ring that they may fill
    return metres / kUsableTurn;
}
inline constexpr float kBetweenApproaches = 7;  // m of ring between two of them

// m from its node that a junction makes its roads nearly level, and a roundabout quite; 0 where roads only go on or end
// (network_curve.cpp).
float junctionExtent(const Network& map, uint32_t node);
