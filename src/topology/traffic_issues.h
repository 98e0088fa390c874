#pragma once
// Where lanes lead nowhere, meet head-on or change in number without a taper.

#include <cstdint>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"

struct TrafficIssue {
    enum class Kind : int {
        HeadOn,         // two roads run into the same point
        Apart,          // two roads both lead away from it
        DeadEnd,        // a one-way road ends
        SplitMismatch,  // at a lane split not every lane goes on
        Unreachable,    // no lane leads into a road
        LaneCount,      // one road goes on in another with more or fewer lanes
        NoWayOn,        // of a lane, or of a whole road
    };

    Kind kind = Kind::NoWayOn;
    uint32_t node = 0;
    uint32_t road = 0;
    int lane = -1;  // when it is about one lane
    glm::vec3 pos{0};
    std::string message;  // one sentence
};

// The issues at one node, or with 0 at all nodes of the map.
std::vector<TrafficIssue> trafficIssues(const Network& map, const GeoCache& geo, uint32_t node = 0);
