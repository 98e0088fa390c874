#pragma once
// Where the movements at a node get in each other's way. Who then waits stands in `approach_rule.h`, which comes along.

#include <cstdint>
#include <glm/vec3.hpp>
#include <vector>

#include "geometry/approach_rule.h"
#include "topology/movements.h"

struct ConflictPoint {
    enum class Kind : int { Crossing, Merging, Diverging };

    glm::vec3 pos{0};
    int moveA = 0, moveB = 0;  // indices into the list of movements, moveA < moveB
    Kind kind = Kind::Crossing;
};

// At most one point for each pair of movements, in the order of the pairs.
std::vector<ConflictPoint> conflictPoints(const std::vector<LaneMove>& moves);
