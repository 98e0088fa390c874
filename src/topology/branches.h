#pragma once
// What roads are cut from and put together with where lanes leave them (`Network::branchLanes`) or join them
// (`Network::mergeRoadInto`).

#include <cstdint>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "model/profile.h"

struct Network;

// `Network::branchLanes` for a known side: +1 takes the lanes from `lane` to the right edge, -1 those to the left edge.
// 0 goes where the last point lies.
uint32_t branchOff(Network& map, uint32_t road, int lane, float s, int side, const std::vector<glm::vec3>& points,
                   std::string* error);

// The lateral positions of all lane boundaries at a station.
std::vector<float> boundaries(const Profile& profile, float s);

// Some lanes of a cross-section, `first` to `last`, at the same place on the road's line.
Profile subProfile(const Profile& profile, int first, int last);
