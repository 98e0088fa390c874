#pragma once
// How high streets lie on land: near the ground, on slopes that can be driven, and level with each other where they touch.

#include <vector>

#include "geometry/road_net.h"
#include "model/terrain.h"

// What keeps a place at its height.
enum class RoadSupport : uint8_t {
    Fixed,  // it has its height already
    Ground,
    Bridge,  // ground and roads under it only push it up
    Tunnel,  // what lies over it only presses it down
};

// The ground, or where there is water how low a bridge may lie.
float groundForStreets(const Terrain& terrain, const glm::vec2& at);

// The ground at each place, without the bumps that no road follows. Beyond the map it goes on as at its border.
std::vector<double> groundAlong(const RoadNet& net, const Terrain& terrain);

// `heights`: those of the fixed places, and a guess for the others.
std::vector<double> roadLevels(const RoadNet& net, const std::vector<double>& ground, const std::vector<RoadSupport>& held,
                               std::vector<double> heights);
// As if there were only streets. Those that end on the map's edge end on its ground, where the next map's streets begin.
// `still`: places that keep the height they have, by place; NaN for the others.
std::vector<double> streetLevels(const RoadNet& net, const std::vector<double>& ground, const Terrain& terrain,
                                 const std::vector<double>& still = {});
