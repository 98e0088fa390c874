#pragma once
// Who lets whom go first at a node, and where its movements get in each other's way.

#include <cstdint>
#include <glm/vec3.hpp>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"
#include "topology/movements.h"

// The rule for traffic that arrives on a road: set by hand, else by the node's control. `None` under signals.
Node::Rule approachRule(const Network& map, const GeoCache& geo, uint32_t node, uint32_t road);

struct ConflictPoint {
    enum class Kind : int { Crossing, Merging, Diverging };

    glm::vec3 pos{0};
    int moveA = 0, moveB = 0;  // indices into the list of movements, moveA < moveB
    Kind kind = Kind::Crossing;
};

// At most one point for each pair of movements, in the order of the pairs.
std::vector<ConflictPoint> conflictPoints(const std::vector<LaneMove>& moves);
