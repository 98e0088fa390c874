#pragma once

#include "model/profile.h"

// m across the road, where a sign stands at its left or right edge: on the ground beside it, or on a sidewalk.
float signPlace(const Profile& profile, float s, bool right);
