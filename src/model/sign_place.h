#pragma once

#include <vector>

#include "model/profile.h"

// m across the road, where a sign stands at its left or right edge: on the ground beside it, or on a sidewalk.
float signLateral(const Profile& profile, float s, bool right);

// Whether vehicles use the lane at a place across the road. `edges` are those at its station.
bool isInTraffic(const Profile& profile, const std::vector<float>& edges, float t);
