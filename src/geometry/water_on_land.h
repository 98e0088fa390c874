#pragma once
// Lakes and rivers on other hills.

#include <cstdint>
#include <string>
#include <vector>

#include "model/terrain.h"

// `land` has new heights, and still the water of `before`. That goes with ground which rose or sank as a whole, as `moved` tells
// by sample. Where other land took its place, and hides it or lets it run off, lakes are dug into that, and rivers run down over
// it. What would have to be dug deep stays as it is, and so does a sea.
void takeWaterAlong(Terrain& land, const Terrain& before, const std::vector<uint8_t>& moved = {});

// What is not to be seen on new land any more, or hangs over it: "a lake and 2 rivers". Empty if all has its place.
std::string waterWithoutPlace(const Terrain& land, const Terrain& before);
