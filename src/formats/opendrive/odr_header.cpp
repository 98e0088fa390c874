// The <header>: what the file is, how far it reaches, and where on Earth it lies.

#include <cmath>
#include <glm/common.hpp>
#include <glm/trigonometric.hpp>

#include "formats/opendrive/odr_cubics.h"
#include "formats/opendrive/odr_writer.h"
#include "geometry/geo_frame.h"
#include "model/number_text.h"

namespace odr {
namespace {

void writeGeoReference(Xml& xml, const GeoOrigin& origin) {
    const GeoFrame frame(origin);
    xml.raw("    <geoReference><![CDATA[" + frame.projString(origin.scale) + "]]></geoReference>\n");
    const bool local = origin.crs == GeoOrigin::Crs::Local;
    const double x = local ? 0 : frame.originE / origin.scale, y = local ? 0 : frame.originN / origin.scale;
    const double turn = 0 - glm::radians(origin.north);
    if (x != 0 || y != 0 || origin.height0 != 0 || turn != 0)
        xml.leaf("offset", "x", fixedNumber(x, 4), "y", fixedNumber(y, 4), "z", fixedNumber(origin.height0, 4), "hdg",
                 fixedNumber(turn, 9));
}

struct Bounds {
    double north = 0, south = 0, east = 0, west = 0;
};

// Of the reference lines from end to end, also where they bend outwards.
Bounds boundsOf(const std::vector<ORoad>& roads) {
    constexpr int kSteps = 8;  // for each piece
    glm::dvec2 low(INFINITY), high(-INFINITY);
    for (const ORoad& road : roads)
        for (const Geom& geom : road.geoms)
            for (int i = 0; i <= kSteps; ++i) {
                const glm::dvec2 point = pointAt(geom, double(i) / kSteps);
                low = glm::min(low, point);
                high = glm::max(high, point);
            }
    if (low.x > high.x) return {};
    return {high.y, low.y, high.x, low.x};
}

}  // namespace

void writeHeader(Xml& xml, const Run& run) {
    const Bounds bounds = boundsOf(run.roads);
    xml.begin("header", "revMajor", 1, "revMinor", run.stats.minor, "name", "Korvantis export", "version", "1.0", "north",
              bounds.north, "south", bounds.south, "east", bounds.east, "west", bounds.west, "vendor", "Korvantis");
    if (run.map.geoOrigin.set) writeGeoReference(xml, run.map.geoOrigin);
    xml.end();
}

}  // namespace odr
