#include "cli/mender.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "geometry/geo_cache.h"
#include "support/geometry_checks.h"
#include "support/maps.h"
#include "validate/validator.h"

namespace {

int mend(Network& map) {
    GeoCache geo = builtFrom(map);
    Mender mender(map, geo);
    int made = 0;
    while (made < kMostFixes && !mender.fixOne().empty()) ++made;
    return made;
}

}  // namespace

// What one fix could not mend another one may make possible, and none may undo another.
TEST(Mender, LeavesNothingToASecondRun) {
    for (const float climb : {12.f, 30.f})
        for (const bool joined : {false, true}) {
            Network map;
            const uint32_t start = map.addNode({0, 0, 0}), end = map.addNode({100, climb / 2, 100});
            const uint32_t road = map.addRoad(start, end, builtinProfile("2-lane street"));
            map.road(road)->ctrl = {{86, climb, 2}, {100, climb, 4}};
            if (joined) map.addRoad(end, map.addNode({100, climb / 2, 200}), builtinProfile("2-lane street"));
            for (Lane& lane : map.road(road)->profile.lanes) lane.speed = 70;
            EXPECT_GT(mend(map), 0);
            EXPECT_EQ(0, mend(map)) << climb << " m up, joined: " << joined;
        }
}

// The checks name only the worst place of a road. Two bends count as one fault, and only both together are mended.
TEST(Mender, SmoothsEveryBendOfARoad) {
    Network map;
    const uint32_t road = map.addRoad(map.addNode({0, 0, 0}), map.addNode({400, 0, 10}), lanesProfile({-1, 1}));
    map.road(road)->ctrl = {{100, 0, 0}, {104, 0, 5}, {200, 0, 5}, {300, 0, 5}, {304, 0, 10}};
    const auto bends = [&] {
        const ValidationReport report = validateNetwork(map, builtFrom(map), false, "");
        return std::ranges::count_if(report.findings, [](const Diagnostic& finding) {
            return finding.code == "tight-curve" || finding.code == "abrupt-curvature";
        });
    };
    EXPECT_EQ(2, bends());
    EXPECT_GT(mend(map), 0);
    EXPECT_EQ(0, bends());
}
