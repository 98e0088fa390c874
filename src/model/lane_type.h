#pragma once
// What happens to a lane that is made another kind.

#include "model/profile.h"

// The lane gets the type's usual height. Where vehicles are to drive and it has no direction, they take that of the nearest lane
// which has one.
void setLaneType(Profile& profile, int lane, LaneType type);
