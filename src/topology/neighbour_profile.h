#pragma once

#include <cstdint>

#include "model/network.h"

// The lanes of the road that best continues this one at either end, turned to run its way. False when there is none.
bool neighbourProfile(const Network& map, uint32_t roadId, Profile& profile, uint32_t* neighbourId = nullptr);
