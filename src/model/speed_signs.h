#pragma once

#include <functional>

#include "model/network.h"

// Calls `change`, which sets other speed limits on lanes, or another unit for them. Signs that showed the limit of their road
// show the new one.
void changeLimits(Network& map, const std::function<void()>& change);
