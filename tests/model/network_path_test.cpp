#include <gtest/gtest.h>

#include "support/maps.h"

namespace {

using PointRef = Network::PointRef;

TEST(PointPath, TakesTheShorterWay) {
    Network map;
    const uint32_t a = map.addNode({0, 0, 0}), b = map.addNode({100, 0, 0}), c = map.addNode({150, 0, 0});
    const uint32_t lonely = map.addNode({9, 0, 9});
    const uint32_t detour = map.addRoad(a, b, lanesProfile({1})), direct = map.addRoad(b, a, lanesProfile({1}));
    const uint32_t on = map.addRoad(b, c, lanesProfile({1}));
    map.road(detour)->ctrl = {{50, 0, 40}};
    map.road(direct)->ctrl = {{70, 0, 1}, {30, 0, 1}};

    std::vector<uint32_t> roads;
    const std::vector<PointRef> way = {{a, -1}, {direct, 1}, {direct, 0}, {b, -1}, {c, -1}};
    EXPECT_EQ(map.pointPath({a, -1}, {c, -1}, &roads), way);
    EXPECT_EQ(roads, (std::vector<uint32_t>{direct, on}));

    // From the middle of one road to the middle of the other.
    EXPECT_EQ(map.pointPath({detour, 0}, {direct, 1}, &roads), (std::vector<PointRef>{{detour, 0}, {a, -1}, {direct, 1}}));
    EXPECT_EQ(roads, (std::vector<uint32_t>{detour, direct}));

    for (const PointRef& nowhere : {PointRef{lonely, -1}, PointRef{999, -1}, PointRef{detour, 5}})
        EXPECT_TRUE(map.pointPath({a, -1}, nowhere, &roads).empty());
    EXPECT_EQ(roads.size(), 2u);
    EXPECT_EQ(map.pointPath({a, -1}, {a, -1}, &roads).size(), 1u);
    EXPECT_TRUE(roads.empty());
}

TEST(PointPath, MissingPointsLieAtTheOrigin) {
    const Network map = bridgeMap();
    EXPECT_EQ(map.pointPos({map.roads[0].id, 1}), map.roads[0].ctrl[1]);
    EXPECT_EQ(map.pointPos({map.nodes[1].id, -1}), map.nodes[1].pos);
    for (const PointRef& missing : {PointRef{map.roads[0].id, 2}, PointRef{99, -1}, PointRef{99, 0}})
        EXPECT_EQ(map.pointPos(missing), glm::vec3(0));
}

}  // namespace
