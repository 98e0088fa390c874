#pragma once
// A junction's signals as scenarios see them: one flat list of steps, whatever kind of plan the junction has. Scenarios name a
// step by its place in this list. A simple plan has phases of up to three steps: green, yellow and all red. A program has stages,
// and each of them is one step.

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"

struct SignalStep {
    std::string name;                                      // fit for XML attributes
    float duration = 0;                                    // s
    std::vector<std::pair<uint32_t, SignalState>> states;  // by approach road
};

// Empty for a junction without signals.
std::vector<SignalStep> signalSteps(const Network& map, const GeoCache& geo, uint32_t node);

// The signal group whose state each approach road shows, of a node that runs its program.
std::map<uint32_t, int> approachGroups(const Network& map, const GeoCache& geo, const Node& node);

// The names of a plan's stages as its steps have them: no two alike, and none empty.
std::vector<std::string> signalStepNames(std::vector<std::string> stages);

// After a change of a junction's plan, or of its roads: scenarios that switch it to a step go on naming the one that does the
// same.
void followSignalSteps(Network& map, uint32_t node, std::vector<SignalStep> before, const std::vector<SignalStep>& now);
