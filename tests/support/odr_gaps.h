#pragma once
// How well an OpenDRIVE file's lanes meet.

#include "formats/opendrive/odr_map.h"

// Heading along the road.
OdrPose laneCentre(const OdrRoad& road, int lane, double s);

// How badly lanes miss one another where the file says that they go on.
struct OdrGap {
    double plan = 0, height = 0, angle = 0;  // m, m, degrees
    std::string road, next;                  // where `plan` is worst
    std::string turned;                      // where `angle` is worst
};
OdrGap worstGap(const OdrMap& map);
