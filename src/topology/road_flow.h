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

// Only lanes that carry traffic take a direction. The lines between them follow, and so do the symbols on lanes that were turned
// round; where all traffic comes from the other end now, its signs do, too.
void directRoads(Network& map, const std::vector<uint32_t>& roads, RoadFlow flow);

// The same for one lane: 1, -1, or 0 for no direction.
void directLane(Network& map, Road& road, int lane, int direction);
