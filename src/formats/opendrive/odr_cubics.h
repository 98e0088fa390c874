#pragma once
// Poses, and the cubics between them. Private to this folder.

#include <glm/vec2.hpp>

#include "formats/opendrive/odr_writer.h"

namespace odr {

// The same place, looking back.
Pose reversed(const Pose& pose);

// A point `t` to the left of the pose, on the banked surface.
Pose shifted(const Pose& pose, double t);

// The cubic that leaves `a` and arrives at `b` along their headings, more directly the shorter the tangents are.
Geom hermite(const Pose& a, const Pose& b, double tangent);

glm::dvec2 pointAt(const Geom& geom, double p);  // (x, y) at a parameter from 0 to 1
double curvatureAt(const Geom& geom, double p);  // 1/m, to the left; of a cubic
double lengthOf(const Geom& geom);               // measured along the cubic

// A value over a length, with its slopes at both ends.
struct Blend {
    double from = 0, fromSlope = 0, to = 0, toSlope = 0;
};
Poly blendPoly(double s, double length, const Blend& blend);

}  // namespace odr
