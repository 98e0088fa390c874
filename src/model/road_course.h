#pragma once
// Where a road ran before it was cut, and control points that hold its pieces there.

#include <cstdint>

#include "model/curve.h"

struct Network;

struct RoadCourse {
    // Where the road goes on in another one, or divides, all roads there take their direction from its nearest point. A cut
    // brings that point nearer, and would turn the others, too.
    struct End {
        bool divides = false;
        uint32_t node = 0, other = 0;  // `other` is the road in which it goes on, or 0
        Curve otherLine;
    };
    Curve line;
    End ends[2];  // at `a` and `b`

    RoadCourse(const Network& map, uint32_t road);
    // The road was cut at a station. Call it again when the node there becomes a lane split, which has a direction of its own.
    void keep(Network& map, uint32_t head, uint32_t tail, float cut) const;
};
