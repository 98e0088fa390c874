#pragma once
// Where traffic lights and signs stand at the end of a road that leads into a junction.

#include <glm/vec2.hpp>

#include "geometry/geo_cache.h"
#include "model/network.h"

inline constexpr float kLightBeforeEnd = 0.8f;  // m, from the end of the road's surface
// m along the road, from there to the farthest light of the map's own that is for the traffic which arrives.
inline constexpr float kSameApproach = 25;

// On the sidewalk or shoulder on one side, else beside the road. The cross-section is seen from the node, and so are the shares
// of its left and right sidewalks that there is room for.
float lightLateral(const Profile& section, const glm::vec2& room, bool onRight);

// The same on the road itself.
struct LightPlace {
    float s, lateral;  // station, and m to the right of the road's line
    float height;      // m above its surface
};
LightPlace lightPlace(const Road& road, const RoadGeo& built, bool atStart, bool onRight);
