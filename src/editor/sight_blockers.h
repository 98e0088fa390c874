#pragma once
// Which props hide traffic from a driver.

#include "model/network.h"
#include "render/model_library.h"
#include "scenario/scenario_run.h"

// The upright box that stands for the prop up to a driver's eyes. False for what he sees over or past, such as a post.
bool sightBlocker(const Prop& prop, const Model& model, SightBlocker& blocker);
