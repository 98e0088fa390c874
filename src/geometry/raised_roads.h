#pragma once
// Bridges, tunnels and the ramps to them, as they stand out from the land of a map.

#include <functional>

#include "geometry/bare_ground.h"
#include "geometry/road_levels.h"

struct RaisedRoads {
    std::vector<RoadSupport> held;  // by place of the net; `Fixed` on streets
    std::vector<double> height;     // m over the level that a street would have there
};

// `bareGround` is asked for only where a map has any of them.
RaisedRoads findRaisedRoads(const Network& map, const RoadNet& net, const std::function<BareGround()>& bareGround);

// On other land a bridge may come too near to a road below it, and a tunnel to the ground above. Then the one rises and the other
// sinks, on long ramps. Returns by how much each place moves. `heights` are those that the roads would have on `land`.
std::vector<double> roomOnLand(const Network& map, const RoadNet& net, const std::vector<RoadSupport>& held, const Terrain& land,
                               const std::vector<double>& heights);
