#pragma once
// Speed limits of an OpenStreetMap file, and the signs that show them.

#include <string>
#include <vector>

#include "formats/openstreetmap/osm_stretches.h"
#include "model/network.h"

bool inMph(const std::string& maxspeed);

float speedLimit(const std::string& maxspeed);  // km/h, 0 without one

// The round number that signs show, in mph or km/h; 0 without one.
float signedSpeed(const std::string& maxspeed, bool mph);

// Gives the lanes the limit of their way, to the letter. `stretches` belong to the roads, in their order.
void limitLanes(Network& map, const std::vector<OsmStretch>& stretches);

// One sign where traffic enters a way, in each direction. `stretches` belong to the roads, in their order. Tells how many.
int addSpeedSigns(Network& map, const std::vector<OsmStretch>& stretches);
