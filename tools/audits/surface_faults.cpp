// Are the roads and junctions of real maps built whole? Counts those where somebody might see that they are not:
//   korvantis_surface_faults MAP.json... [--list]
// What counts is the difference that a change of the geometry makes: at the mouths of roundabouts some of it is no fault.

#include <cstdio>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "audit.h"
#include "model/text.h"
#include "support/geometry_checks.h"

namespace {

void print(const char* kind, const std::vector<GeometryFault>& faults, bool list) {
    std::set<std::pair<uint32_t, uint32_t>> seen;
    std::string places;
    for (const GeometryFault& fault : faults)
        if (seen.insert({fault.road, fault.node}).second)
            places += formatted("    road %u, node %u, at x %.1f, z %.1f\n", fault.road, fault.node, fault.at.x, fault.at.z);
    std::printf("  %-40s %5zu\n%s", kind, seen.size(), list ? places.c_str() : "");
}

}  // namespace

int main(int argc, char** argv) {
    bool list = false;
    const std::vector<std::string> maps = readArguments(argc, argv, {{"--list", &list}});
    for (const std::string& path : maps) {
        Network map;
        GeoCache geo;
        if (!openMap(path, map, geo)) return 1;
        const Network::IndexScope index(map);
        std::printf("%s\n", path.c_str());
        print("gaps between roads and junctions", junctionGaps(map, geo), list);
        print("holes in junctions", junctionHoles(map, geo), list);
        print("sidewalks and verges on carriageways", coveredCarriageways(map, geo), list);
        print("folded triangles", foldedSurfaces(geo), list);
        print("triangles far off their road", strayVertices(map, geo), list);
    }
}
