// The <header>: what the file is, how far it reaches, and where on Earth it lies.

#include <algorithm>
#include <glm/trigonometric.hpp>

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

}  // namespace

void writeHeader(Xml& xml, const Run& run) {
    double north = 0, south = 0, east = 0, west = 0;
    bool first = true;
    for (const ORoad& road : run.roads)
        for (const Geom& geom : road.geoms) {
            north = first ? geom.y : std::max(north, geom.y);
            south = first ? geom.y : std::min(south, geom.y);
            east = first ? geom.x : std::max(east, geom.x);
            west = first ? geom.x : std::min(west, geom.x);
            first = false;
        }
    xml.begin("header", "revMajor", 1, "revMinor", run.stats.minor, "name", "Korvantis export", "version", "1.0", "north", north,
              "south", south, "east", east, "west", west, "vendor", "Korvantis");
    if (run.map.geoOrigin.set) writeGeoReference(xml, run.map.geoOrigin);
    xml.end();
}

}  // namespace odr
