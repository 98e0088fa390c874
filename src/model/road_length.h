#pragma once
// Which roads are too long to be real, as a slip of the keyboard or a damaged file makes them.

#include "model/network.h"

inline constexpr float kLongestRoad = 2e5f;   // m in space, from point to point
inline constexpr float kHighestClimb = 1e4f;  // m, up and down together

// Such a road is kept and saved, but nothing is built of it: what walks along roads would take hours and all memory.
bool tooLong(const Network& map, const Road& road);
