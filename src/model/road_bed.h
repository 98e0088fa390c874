#pragma once
// The ground under a road that was just drawn over hills: cut and filled a little, so that the road shows and lies on it.

#include <vector>

#include "model/network.h"
#include "model/terrain_sculpt.h"

struct RoadBed {
    std::vector<TerrainRegion> changed;
    float buried = 0;  // m of the road that go on too deep under the ground to be cut free
};

// Deep hills and valleys stay for tunnels and bridges, and ground that carries one of the `others` stays as it is. `falloff` is
// the width of the banks in metres. A road that the new one continues took another shape up to its next point: there the ground
// follows, too.
RoadBed layRoadBed(Network& map, const Road& road, const std::vector<uint32_t>& others, float falloff);
