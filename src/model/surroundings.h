#pragma once
// A piece of the map, to try an edit on or to build alone: a whole city would make the pointer stutter.

#include <cstdint>
#include <unordered_set>

#include "model/network.h"

// The roads that end at the nodes, those that end where they do, and the ground. What stands on the roads is left out.
Network surroundings(const Network& map, std::unordered_set<uint32_t> nodes);
