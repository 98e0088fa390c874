#pragma once
// What the road's own mesh has painted onto it, in the coordinates of the exported road. Private to this folder.

#include <initializer_list>
#include <vector>

#include "formats/opendrive/odr_writer.h"

namespace odr {

struct Paint {
    const MarkTag* tag = nullptr;
    double s = 0, t = 0;           // of the middle
    double length = 0, width = 0;  // m along the road and across
    const char* orientation = "+";
    int lane = 0;  // 0 = across several
};

// The painted things of these kinds that lie on the exported stretch, in the order in which they were painted.
std::vector<Paint> paintOn(const Source& source, const ORoad& road, std::initializer_list<MarkKind> kinds);

}  // namespace odr
