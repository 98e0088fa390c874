#pragma once
// Where the points that a scenario names lie on the map.

#include <glm/vec3.hpp>

#include "geometry/geo_cache.h"
#include "model/network.h"

// A point further on in an actor's lane, the way it drives, but not beyond the end of its road.
ScenarioPoint pointAhead(const Network& map, const GeoCache& geo, const ScenarioActor& actor, float metres);

// The middle of the point's lane, on the road's surface; `dir` gets the way the lane is driven. False, and `pos` as it was,
// when the point is not on the map.
bool pointPosition(const Network& map, const GeoCache& geo, const ScenarioPoint& point, glm::vec3& pos, glm::vec3* dir = nullptr);
