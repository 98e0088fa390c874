#pragma once
// Where a free-standing model stands in the world, for everyone who draws, exports or drives into it.

#include <glm/mat4x4.hpp>

#include "model/network.h"

glm::mat4 propTransform(const Prop& prop);
