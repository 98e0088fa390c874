#pragma once
// Shows a driver where to go: bands on the road ahead, and the next thing to do in words.

#include <string>
#include <vector>

#include "drive/drive_session.h"

// A strip of road, for drawing.
struct GuideBand {
    enum class Kind { Lane, Route, OtherWay, Warning } kind = Kind::Lane;
    std::vector<glm::vec3> points;  // along its middle, just above the road
    std::vector<float> halfWidths;  // m, at each point
};

// `lanes`: the car's own lane and every way on from it. `route`: the way to the next waypoints.
std::vector<GuideBand> guideBands(const DriveSession& drive, const LaneRouter& router, bool lanes, bool route);

struct Instruction {
    std::string text;
    float distance = -1;  // m; -1 = now, and for a while
};
// What the route asks for next. Only while the car follows one.
Instruction nextInstruction(const Network& map, const DriveSession& drive, const LaneRouter& router);
