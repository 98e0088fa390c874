#pragma once
// Which places under a bridge are taken: piers and columns stand beside the roads that pass below.

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "model/network.h"
#include "model/plane.h"

Extent curveExtent(const Curve& curve);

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

// The one that all threads under an `IndexScope` of the map share, or null without such a scope.
const RoadGrid* sharedRoadGrid(const Network& map);

// The stations at which a road needs piers and has room for them. They stand in a centred row, `spacing` m apart.
std::vector<float> pierPlaces(const Network& map, const Road& road, float spacing);

class RoadsBelow {
public:
    // For places within `reach`. `bridge` are the roads that the piers carry.
    RoadsBelow(const Network& map, const Extent& reach, const std::vector<uint32_t>& bridge);

    // Whether a pier under this place of a road's surface would stand on another road.
    bool at(const glm::vec3& surface) const;

private:
    struct Below {
        Curve curve;
        Profile profile;
        Extent extent;
    };
    std::vector<Below> below_;
};
