#pragma once
// Streets that leave a junction side by side share their ground until they part: on a slope, one that keeps its own height there
// leaves a step between the two.

#include <cstdint>

struct Network;

// Has a road follow the height of the street that leaves a node beside it, up to where they part. Returns whether it changed.
bool levelFork(Network& map, uint32_t road, uint32_t node);
