#pragma once
// Plain nodes at which traffic does not cross but only divides or runs together: motorway exits and entrances, forks of a
// one-way road, the ends of a divided one. As lane splits their lanes run on, without an intersection between them.
//
// For maps that come from elsewhere: call it once all roads are there, before anything is placed along them.

#include <cstdint>

#include "model/network.h"

// Makes the node a lane split where one road divides into two at a small angle and each of its lanes goes on in one of theirs.
// Where an exit or entrance of a one-way road has no lane of its own there, the road gets one beside the gore. False, and
// nothing changes, where the node is something else. A node that is a lane split already gets its branches in line with the
// trunk's lanes.
bool makeLaneSplit(Network& map, uint32_t node);

// The same for every node of the map. Returns how many became lane splits.
int makeLaneSplits(Network& map);
