#pragma once
// What it costs to make one node of two (network_edit.cpp).

#include <cstdint>
#include <vector>

struct Network;

// The roads that `Network::mergeNodes` removes: those that become loops, and twins of a straight one.
std::vector<uint32_t> needlessOnceMerged(const Network& map, uint32_t keep, uint32_t drop);
