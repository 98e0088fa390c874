#pragma once
// What each type of lane is for, what follows from that, and what happens to a lane that is made another type. Code that means
// "where cars drive" asks here: a list of types of its own would miss the next new one.

#include "model/profile.h"

enum class LaneUse {
    Cars,   // all motor vehicles drive along it
    Buses,  // only some of them do, such as buses
    Bicycles,
    Turning,  // between the directions, whose vehicles wait in it to turn off
    Trams,
    Parking,
    Walking,
    Edge,     // beside the traffic, for nobody
    Divider,  // between the directions
    None,     // of what is no lane type
};

constexpr LaneUse laneUse(LaneType type) {
    switch (type) {
        case LaneType::Driving:
            return LaneUse::Cars;
        case LaneType::Bus:
            return LaneUse::Buses;
        case LaneType::Bike:
            return LaneUse::Bicycles;
        case LaneType::CentreTurn:
            return LaneUse::Turning;
        case LaneType::Tram:
            return LaneUse::Trams;
        case LaneType::Parking:
            return LaneUse::Parking;
        case LaneType::Sidewalk:
            return LaneUse::Walking;
        case LaneType::Shoulder:
        case LaneType::Hatched:
        case LaneType::Verge:
            return LaneUse::Edge;
        case LaneType::Median:
        case LaneType::Barrier:
            return LaneUse::Divider;
    }
    return LaneUse::None;
}
static_assert(laneUse(LaneType(kLaneTypeCount - 1)) != LaneUse::None && laneUse(LaneType(kLaneTypeCount)) == LaneUse::None,
              "kLaneTypeCount (vocabulary.h) is not the number of lane types");

// Cars, lorries or buses drive along it.
constexpr bool motorLane(LaneType type) { return laneUse(type) == LaneUse::Cars || laneUse(type) == LaneUse::Buses; }

// Who keeps to lanes of one type, also across a junction.
constexpr bool bikeOrTramLane(LaneType type) { return laneUse(type) == LaneUse::Bicycles || laneUse(type) == LaneUse::Trams; }

// Cars, buses or bicycles drive along it: the same as `LaneInfo::traffic`.
constexpr bool motorOrBikeLane(const Lane& lane) { return motorLane(lane.type) || laneUse(lane.type) == LaneUse::Bicycles; }

// Its traffic runs one way, so that it needs a direction.
constexpr bool oneWayLane(LaneType type) { return motorLane(type) || bikeOrTramLane(type); }

// Vehicles of any kind move in it.
constexpr bool vehicleLane(LaneType type) { return oneWayLane(type) || laneUse(type) == LaneUse::Turning; }

// Vehicles use it, standing or moving. The others are a road's edges, and what lies between its directions.
constexpr bool drivenOn(const Lane& lane) { return vehicleLane(lane.type) || laneUse(lane.type) == LaneUse::Parking; }

// A shoulder, sidewalk, verge or the like, which makes way for other lanes.
constexpr bool edgeLane(const Lane& lane) {
    return laneUse(lane.type) == LaneUse::Edge || laneUse(lane.type) == LaneUse::Walking;
}

// A scenario's vehicles may drive along it: `trafficLane`, or a lane for bicycles, also one without a direction.
inline bool trafficOrBikeLane(const Lane& lane) { return trafficLane(lane) || laneUse(lane.type) == LaneUse::Bicycles; }

// The lane gets the type's usual height. Where vehicles are to drive and it has no direction, they take that of the nearest lane
// which has one.
void setLaneType(Profile& profile, int lane, LaneType type);
