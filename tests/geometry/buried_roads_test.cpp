#include "geometry/buried_roads.h"

#include <gtest/gtest.h>

#include "support/geometry_checks.h"
#include "support/maps.h"

// The ground is drawn a little too low, so that a street in it lies open.
TEST(BuriedRoads, OnlyGroundThatShowsHidesThem) {
    const struct {
        float ground;  // m over the road
        bool hides;
    } cases[] = {{0, false}, {0.02f, false}, {0.1f, true}, {5, true}};
    for (const auto& c : cases) {
        Network map;
        const uint32_t road = map.addRoad(map.addNode({-50, 0, 0}), map.addNode({50, 0, 0}), lanesProfile({-1, 1}));
        raiseGround(map.terrain, c.ground);
        EXPECT_EQ(c.hides, buriedLength(map, builtFrom(map), road) > 90) << c.ground;
        EXPECT_EQ(c.hides, buriedLength(map, builtFrom(map), road) > 0) << c.ground;
    }
}

TEST(BuriedRoads, AMouthOfATunnelIsOpen) {
    Network map = tunnelMap();
    EXPECT_EQ(0, buriedLength(map, builtFrom(map), map.roads[0].id));
    map.tunnels.clear();
    EXPECT_GT(buriedLength(map, builtFrom(map), map.roads[0].id), 190);
}
