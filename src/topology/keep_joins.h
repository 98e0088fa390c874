#pragma once
// Lanes that were lined up at a node stay in line when something there changes.

#include <cstdint>
#include <unordered_set>
#include <vector>

struct Network;

// Lines up again every join and gore that was lined up before, and returns the roads that changed. With the nodes whose roads
// were edited, only what they can have moved.
std::vector<uint32_t> keepJoins(Network& map, const std::unordered_set<uint32_t>* edited = nullptr);
