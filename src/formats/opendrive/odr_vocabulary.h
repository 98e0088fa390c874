#pragma once
// What OpenDRIVE's words mean on our maps. All of them are compared exactly.

#include <string>
#include <string_view>

#include "model/vocabulary.h"

// Where traffic waits, by the numbers of the German sign catalogue.
inline constexpr const char* kStopLineSignal = "294";
inline constexpr const char* kGiveWayLineSignal = "341";

const char* odrLaneType(LaneType type);
LaneType laneTypeFromOdr(std::string_view type);
Marking markFromOdr(std::string_view type, std::string_view colour);

// The number behind "+key=" in a PROJ text: 0 when it is none, and NaN when the key is absent.
double proj4Param(const std::string& projection, const std::string& key);
