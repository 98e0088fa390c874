#pragma once
// Which places under a bridge are taken: piers and columns stand beside the roads that pass below.

#include <cstdint>
#include <vector>

#include "model/network.h"
#include "model/plane.h"

Extent curveExtent(const Curve& curve);

// The stations at which a road needs piers and has room for them. They stand in a centred row, `spacing` m apart
// (network_structures.cpp).
std::vector<float> pierStations(const Network& map, const Road& road, float spacing);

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
