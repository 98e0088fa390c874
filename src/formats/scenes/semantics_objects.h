#pragma once
// The sections of the ground truth file about what stands on and beside the roads.

#include <nlohmann/json_fwd.hpp>
#include <vector>

#include "geometry/geo_cache.h"

nlohmann::json signsJson(const Network& map, const GeoCache& geo);
nlohmann::json trafficLightsJson(const Network& map);  // one for each junction that has them
nlohmann::json barrierJson(const Barrier& barrier);

// A model that the geometry or the user has placed.
struct PlacedObject {
    Instance instance;
    const char* source;
};
std::vector<PlacedObject> placedObjects(const Network& map, const GeoCache& geo);
nlohmann::json objectJson(const PlacedObject& object);
