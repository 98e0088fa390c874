#pragma once
// Places where drivers have to share room: lanes that end, toll plazas, ramps, crossings of every control, roundabouts, towns.

#include <string>
#include <vector>

#include "model/network.h"

struct TrafficPlace {
    std::string name;
    Network map;
};

// Each of them twice: where traffic keeps right, and its mirror image (GB).
std::vector<TrafficPlace> trafficPlaces();
