#pragma once
// Which props hide traffic from a driver.

#include <vector>

#include "geometry/sight_blocker.h"
#include "model/network.h"
#include "render/model_library.h"

// Of the whole map. Reads the models' files and needs no window.
std::vector<SightBlocker> sightBlockers(const Network& map);

// The upright box that stands for the prop up to a driver's eyes. False for what a driver sees over or past, such as a post.
bool sightBlocker(const Prop& prop, const Model& model, SightBlocker& blocker);
