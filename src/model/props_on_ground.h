#pragma once
// What stands freely on the ground rises and sinks with it.

#include "model/network.h"

// Moves each prop by as much as the ground under it moved since `before`. What stands on a road's surface stays on it. Returns
// whether any prop moved.
bool keepPropsOnGround(Network& map, const Terrain& before);
