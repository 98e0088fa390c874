#pragma once
// Whether a junction's signal program is safe and complete: greens that collide, approaches that never go, walks too short.

#include <cstdint>
#include <string>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"
#include "topology/movements.h"

struct SignalIssue {
    bool error = false;  // else a warning
    int stage = -1;
    int group = -1, other = -1;  // the second one of a pair
    std::string text;
};

// Empty unless the node has an enabled program.
std::vector<SignalIssue> signalIssues(const Network& map, const GeoCache& geo, uint32_t node);

// Whether one of two ways that cross waits for a gap when both have green. That does whoever turns across oncoming traffic, also
// where the road only bears off and the turn counts as going straight on. `ends` are the node's.
bool oneGivesWay(const Network& map, const std::vector<RoadEnd>& ends, const LaneMove& a, const LaneMove& b);
