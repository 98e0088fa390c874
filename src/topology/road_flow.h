#pragma once
// Which way traffic runs along whole roads.

#include <cstdint>
#include <vector>

#include "model/country.h"
#include "model/network.h"

enum class RoadFlow : int {
    TwoWay,    // each half on the side that the map's country drives on
    Forward,   // all from `a` to `b`
    Backward,  // all from `b` to `a`
    Reversed,  // every lane the other way
};

// Only lanes that carry traffic take a direction. The lines between them follow, and where all traffic comes from the other end
// now, so do its signs and the symbols on its lanes.
void directRoads(Network& map, const std::vector<uint32_t>& roads, RoadFlow flow);

// Gives each lane its direction: 1, -1, or 0 for none. The lines between lanes follow where two now run alike, or no longer do:
// traffic changes lanes only among those of one direction.
void directLanes(Profile& profile, const std::vector<int>& directions, const CountryProfile& country);
void directLane(Profile& profile, int lane, int direction, const CountryProfile& country);
