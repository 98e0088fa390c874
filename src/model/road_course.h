#pragma once
// Where roads ran before one of them was cut, and control points that hold them there.

#include <cstdint>
#include <map>

#include "model/curve.h"

struct Network;

struct RoadCourse {
    // A road's place: on a line, from one station to another.
    struct Stretch {
        Curve line;
        float from, to;
    };
    using Stretches = std::map<uint32_t, Stretch>;  // by road

    Curve line;
    Stretches around;  // the roads in which it goes on

    RoadCourse(const Network& map, uint32_t road);
    // The road was cut at a station. Call it again when the node there becomes a lane split, which has a direction of its own.
    void keep(Network& map, uint32_t head, uint32_t tail, float cut) const;
};
