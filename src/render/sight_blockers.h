#pragma once
// Which props hide traffic from a driver.

#include <functional>
#include <string>
#include <vector>

#include "geometry/sight_blocker.h"
#include "model/network.h"
#include "model/scenario.h"
#include "render/model_library.h"

// Of the whole map. Reads the models' files and needs no window.
std::vector<SightBlocker> sightBlockers(const Network& map);

// Why a run can't judge whom the ego sees in time: a model that isn't installed on this machine, or can't be read, hides nobody.
// `canBeRead` is asked once for each model of the catalogue that the map places.
std::vector<std::string> sightProblems(const Network& map, const Scenario& scenario,
                                       const std::function<bool(int model)>& canBeRead);

// The upright box that stands for the prop up to a driver's eyes. False for what a driver sees over or past, such as a post.
bool sightBlocker(const Prop& prop, const Model& model, SightBlocker& blocker);
