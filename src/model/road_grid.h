#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "model/network.h"
#include "model/plane.h"

// Which roads run near a place: a city has thousands of bridges, and each would look through all of its roads.
class RoadGrid {
public:
    explicit RoadGrid(const Network& map);

    // Where they stand in the map's list, ascending. Some may only pass nearby.
    std::vector<uint32_t> near(const Extent& reach) const;
    const Extent& extent(uint32_t road) const { return extents_[road]; }

private:
    std::vector<Extent> extents_;  // rough ones, of every road
    std::unordered_map<uint64_t, std::vector<uint32_t>> cells_;
    std::vector<uint32_t> wide_;  // roads over too many cells
};

// The one that all threads under an `IndexScope` of the map share, or null without such a scope (network.cpp).
const RoadGrid* sharedRoadGrid(const Network& map);
