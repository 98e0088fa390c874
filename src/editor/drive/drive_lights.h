#pragma once
// The map's traffic lights, as somebody sees them who drives.

#include <cstdint>
#include <glm/mat4x4.hpp>
#include <vector>

#include "geometry/geo_cache.h"

struct TrafficLight {
    glm::mat4 place{1};           // of the model
    uint32_t node = 0, road = 0;  // whose signals it shows, and to the traffic of which road; node 0 = none, so it is dark
};

// Those that junctions were built with, and the map's own beside its roads.
std::vector<TrafficLight> trafficLights(const GeoCache& geo);
