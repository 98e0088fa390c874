#pragma once
// Which way traffic runs along whole roads.

#include <cstdint>
#include <vector>

#include "model/network.h"

enum class RoadFlow : int {
    TwoWay,    // each half on the side that the map's country drives on
    Forward,   // all from `a` to `b`
    Backward,  // all from `b` to `a`
    Reversed,  // every lane the other way
};

// Only lanes that carry traffic take a direction.
void directRoads(Network& map, const std::vector<uint32_t>& roads, RoadFlow flow);
