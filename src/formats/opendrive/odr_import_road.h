#pragma once
// What the import keeps of a road until it is finished. Private to this folder.

#include <cmath>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <vector>

#include "formats/opendrive/odr_import_lanes.h"
#include "formats/opendrive/odr_map.h"

// A road of the file that became one of the map.
struct OdrMadeRoad {
    const OdrRoad* from;
    OdrCrossSection lanes;
    // `s` of the road's points, its nodes included; NaN where it goes on to the middle of a junction.
    std::vector<double> stations;
    glm::dvec2 origin;     // of the map, in the file
    double early[2] = {};  // m from the start and the end that are left out, for a bend between two roads

    bool inJunction(bool atEnd) const { return std::isnan(atEnd ? stations.back() : stations.front()); }
};

// Where the map's road runs at `s` of the file's.
inline glm::vec3 linePoint(const OdrMadeRoad& made, double s) {
    return onMap(made.from->point(s, made.lanes.middle(s), 0), made.origin);
}
