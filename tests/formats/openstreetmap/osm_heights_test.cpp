#include "formats/openstreetmap/osm_heights.h"

#include <gtest/gtest.h>

// Four points in a ring, each so much over the last that the ring ends 1.5 mm above its start. It stands while a neighbour that
// is almost high enough hides that, and would climb for ever once something lifts it.
TEST(OsmHeights, ARingThatLiftsItselfComesToAnEnd) {
    OsmHeights heights;
    const int start = heights.addPoint(), high = heights.addPoint(), neighbour = heights.addPoint();
    const int underNeighbour = heights.addPoint(), underStart = heights.addPoint();
    heights.addSlope(high, neighbour, 10, 0.1f);
    heights.addSlope(neighbour, start, 39.985f, 0.1f);
    ASSERT_TRUE(heights.addCrossing({underNeighbour}, {neighbour}, 3.9991f, 0));
    ASSERT_TRUE(heights.addCrossing({start}, {high}, 5, 0));
    EXPECT_FALSE(heights.addCrossing({underStart}, {start}, 1, 0));
    EXPECT_NEAR(0, heights.at(start), 0.01);
    heights.solve();
    EXPECT_GT(heights.at(high), 4.9f);
}
