#include "topology/junction_edits.h"

#include <gtest/gtest.h>

#include <glm/geometric.hpp>

#include "support/maps.h"

TEST(JunctionEdits, DetachedRoadsEndBeforeTheNode) {
    Network map = crossingMap();
    const uint32_t middle = map.nodes[0].id;
    detachRoads(map, middle);
    EXPECT_EQ(1, map.degree(middle));
    EXPECT_EQ(8u, map.nodes.size());
    for (size_t i = 5; i < 8; ++i) EXPECT_NEAR(4, glm::length(map.nodes[i].pos), 1e-4f);
}

TEST(JunctionEdits, CrossingsAreSetAtOneJunctionOnly) {
    Network map = crossingMap();
    paintApproaches(map, map.nodes[0].id, ApproachPaint::Crosswalks, false);
    for (const Road& road : map.roads) EXPECT_NE(road.crosswalkA, road.crosswalkB);
}

// As at an imported roundabout that two streets leave at the same place.
TEST(JunctionEdits, ArmsThatShareTheirWayToTheMiddlePart) {
    for (const bool turned : {false, true}) {
        Network map = crossingMap();
        const uint32_t middle = map.nodes[0].id;
        const glm::vec3 onRing(-20, 0, 5), beyond(-40, 0, 5), aside(5, 0, -40);
        map.roads[0].ctrl = {beyond, onRing};
        map.roads[1].ctrl = {aside, onRing};
        if (turned) map.reverseRoad(map.roads[0].id);
        dropSharedPoints(map, middle);
        EXPECT_EQ(std::vector{beyond}, map.roads[0].ctrl);
        EXPECT_EQ(std::vector{aside}, map.roads[1].ctrl);
        dropSharedPoints(map, middle);
        EXPECT_EQ(std::vector{beyond}, map.roads[0].ctrl);
    }
}
