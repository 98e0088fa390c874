#pragma once
// Whom the groups of a signal program control, and how long people need across.

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "model/signal_program.h"
#include "topology/movements.h"

// The side that an approach comes from, "North-east"; by true north where the map has its place on Earth.
std::string approachName(const Network& map, const RoadEnd& end);

bool groupControlsMove(const SignalGroup& group, const LaneMove& move);
bool groupControlsCrossing(const SignalGroup& group, uint32_t road);

// The lateral places of the kerbs, left and right, between which people cross the road; medians lie among them.
std::pair<float, float> kerbsAt(const Network& map, const RoadEnd& end);
float crossingWidth(const Network& map, const RoadEnd& end);  // m
inline constexpr float kClearanceSpeed = 1.2f;  // m/s that times at crossings allow for; people walk at `kWalkingPace`
