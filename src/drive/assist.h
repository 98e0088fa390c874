#pragma once
// The driver behind cruise control and the autopilot. It presses the same keys as a person.
//
// `Assist...` is how it drives, `Ap...` what its drives say about the map (driving_analysis.h), and `AutopilotRun` a whole drive
// without a window.

#include <cstddef>
#include <cstdint>

#include "drive/assist_way.h"
#include "drive/car.h"

struct AssistTask {
    bool steer = true;         // or only mind the speed
    bool slowForBends = true;  // for comfort; else only where the tyres would not hold the car, and to turn off in junctions
};

// What the driver remembers from call to call, and what it shows.
struct AssistState {
    // Why it drives no faster.
    enum class Reason : uint8_t { Limit, RoadBend, LowerLimit, WayEnds, JunctionBend, Steering };

    float targetSpeed = 0;  // m/s
    Reason reason = Reason::Limit;
    float curveSpeed = 0;    // m/s, comfortable on a dry road in the bend ahead that it slows for; 0 = none
    float nextLimit = 0;     // km/h, the next one that differs
    float nextLimitAt = -1;  // m ahead; -1 = none in sight
    bool unlimited = false;  // no limit is set here
    size_t nearest = 0;      // point of the way
    float steerCarry = 0;    // of the wanted steering, not yet pressed
    float stuck = 0;         // s that the car has not moved, whatever was pressed
    float backing = 0;       // s for which it still reverses, to turn round on a narrow road or to get free; below 0 forwards
    int freed = 0;           // times that it got stuck in this turn
};

// How far ahead the driver looks for limits and bends, m.
float assistSight(const Car& car);

// The keys until the next call, in dt seconds.
DriveInput assistInput(const Car& car, const AssistWay& way, const AssistTask& task, float dt, AssistState& state);
