#pragma once
// Which way traffic runs, along whole roads or on one lane.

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

// Makes a lane run into the node (dir > 0), out of it (< 0) or in no direction (0). A road with control points is split at the
// one nearest the node, so that only that stretch changes. Returns the road that has the changed lane, 0 when there is none.
uint32_t setLaneDirAtNode(Network& map, uint32_t node, uint32_t road, int lane, int dir);
