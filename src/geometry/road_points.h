#pragma once
// Gives roads the heights of a net, and keeps what stands on them in place.

#include <vector>

#include "geometry/road_net.h"

// The roads get more points where their slope changes. Their lines stay where they are in plan.
void setHeights(Network& map, const RoadNet& net, const std::vector<double>& heights);

// After that: stations count along the slopes.
void keepInPlan(Network& map, const RoadNet& net);
