#pragma once
// OpenDRIVE's words, to write them and to read them. All of them are compared exactly.

#include <cstdint>
#include <string>
#include <string_view>

#include "model/vocabulary.h"

// Where traffic waits, by the numbers of the German sign catalogue.
inline constexpr const char* kStopLineSignal = "294";
inline constexpr const char* kGiveWayLineSignal = "341";

// Traffic lights have numbers of OpenDRIVE's own, all other signals those of a country's catalogue.
bool isOdrsOwnNumber(std::string_view signalType);

struct OdrMark {
    const char *type, *typeLeft;  // of one-sided pairs: seen from the centre outwards, which differs on the left of it
    const char* colour;
};
const char* odrLaneType(LaneType type);
const OdrMark& odrMark(Marking marking);
LaneType laneTypeFromOdr(std::string_view type);
Marking markFromOdr(std::string_view type, std::string_view colour);

// What our exports call a road of the map; and the map's road that such a name stands for, 0 for any other name.
std::string odrNameOf(uint32_t mapRoad);
uint32_t mapRoadOf(std::string_view odrName);
// What they call the junctions that are made from a node of the map: one of these, and its id.
inline constexpr const char *kJunctionName = "junction ", *kRoundaboutName = "roundabout ", *kSplitName = "lane split ";
