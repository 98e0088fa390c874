#pragma once
// The ground of a map as it was before roads were laid on it.

#include <functional>
#include <glm/vec2.hpp>

#include "geometry/changed_ground.h"
#include "geometry/fill_heights.h"
#include "geometry/road_net.h"
#include "model/terrain.h"

// How wide the banks are beside a piece of a road from one place to the next, half as wide as the last number says.
using BanksOf = std::function<float(const glm::vec2& a, const glm::vec2& b, float halfWidth)>;

// Knows the samples where no road can have shaped the ground: farther beside them than their banks are wide. All heights are 0.
PartialHeights besideRoads(const Terrain& ground, const RoadNet& roads, const BanksOf& banks);

struct BareGround {
    Terrain land;
    bool guessed;  // what lies under the roads
};

// Fills the dams and cuts of the roads in from around. Where the ground has the hills of `likely`, if only higher or lower ones,
// they are known to run on under the roads. The two are compared in `where` only.
BareGround landWithoutRoads(const Network& map, const RoadNet& net, const Terrain& likely, const ChangedGround& where);
