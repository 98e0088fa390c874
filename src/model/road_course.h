#pragma once
// Control points that hold a road on its line when it is cut.

#include <cstdint>

#include "model/curve.h"

struct Network;

// Gives a piece of a road control points until it runs where the whole road did. `from` and `to` are its ends there.
void keepCourse(Network& map, uint32_t piece, const Curve& whole, float from, float to);

// Gives a road control points near the node at one of its ends, on the line that it had: whatever meets it there now, it arrives
// or leaves in the same direction. The node lies at `s` of that line. Where the line is straight none are needed.
void keepHeading(Network& map, uint32_t road, uint32_t node, const Curve& line, float s);

// Where a road goes on in another one, or divides, all roads there take their direction from its nearest point. A cut brings that
// point nearer, and would bend the others, too.
struct Continuations {
    struct End {
        bool goesOn = false;
        uint32_t node = 0, other = 0;  // `other` is the one road in which it goes on, 0 where it divides
        Curve otherLine;
    };
    Curve line;   // of the road
    End ends[2];  // at its `a` and `b`

    Continuations(const Network& map, uint32_t road);
    void keep(Network& map, uint32_t head, uint32_t tail) const;  // the pieces of the road
};
