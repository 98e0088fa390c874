#pragma once
// Which stretches of the roads under a flat ground lie in tunnels. The others come up in open cuttings.

#include <algorithm>

#include "model/network.h"

// m; lorries would not fit into a tube that is as narrow as a lane.
inline constexpr float kLeastDiameter = 9;

// m that a road of such a width must lie under the ground for its tunnel to be covered.
inline float coverOf(float width) {
    constexpr float kAxisDepth = 0.8f, kVault = 0.6f, kSpare = 0.1f;  // m
    return std::max(width + 2, kLeastDiameter) / 2 - kAxisDepth + kVault + kSpare;
}

void addTunnels(Network& map);
