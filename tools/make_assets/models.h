#pragma once
// Every model that we ship, by the name under which maps know it.

#include <string>
#include <vector>

#include "solid.h"

struct NamedModel {
    std::string name;
    Solid solid;
};

std::vector<NamedModel> makePlants();    // trees, bushes, flowers and the rocks between them
std::vector<NamedModel> makeVehicles();  // face +z, +x is their left
std::vector<NamedModel> makeRoadside();  // lights, signals and what stands or lies on a road
