/*
 * Checks that approaches are named by true north, by naming the arms of an eight-armed crossing
 * before and after the map is turned by 45 degrees.
 */
#include "scenario/signal_groups.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "geometry/geo_frame.h"
#include "support/lane_geometry.h"
#include "support/maps.h"

TEST(SignalGroups, ApproachesAreNamedByTrueNorth) {
    const auto names = [](const Network& map) {
        std::string names;
        for (const RoadEnd& end : roadEnds(map, laneGeometry(map), map.nodes.front().id)) names += approachName(map, end) + " ";
        return names;
    };
    Network map = crossingMap(8);
    EXPECT_EQ("West North-west North North-east East South-east South South-west ", names(map));
    map.geoOrigin.set = true;
    map.geoOrigin.lat = 48;
    map.geoOrigin.north = GeoFrame(map.geoOrigin).trueNorthDeg({0, 0, 0}) + 45;
    // Reads back which way the map has turned, so the test does not depend on the sign of `north`.
    // Either way each name moves on by one of the eight directions.
    const float turn = float(GeoFrame(map.geoOrigin).trueNorthDeg({0, 0, 0}));
    ASSERT_NEAR(45, std::abs(turn), 1);
    EXPECT_EQ(turn > 0 ? "South-west West North-west North North-east East South-east South "
                       : "North-west North North-east East South-east South South-west West ",
              names(map));
}
