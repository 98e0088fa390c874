// Where a road leaves its map, the next map's road goes on.

#include <gtest/gtest.h>

#include "model/network.h"
#include "project/project.h"
#include "support/maps.h"

TEST(BindingPoints, AreSingleRoadEndsOnTheEdge) {
    Network map;  // 1024 m wide, its centre at the origin
    const struct {
        float x;
        bool found;
    } cases[] = {{511.2f, true}, {510.8f, false}, {512.5f, true}, {513.5f, false}};
    float z = 0;
    for (const auto& c : cases) {
        z += 40;
        map.addRoad(map.addNode({0, 0, z}), map.addNode({c.x, 0, z}), lanesProfile({-1, 1}));
    }
    const uint32_t through = map.addNode({512, 0, -40});
    for (const float x : {400.f, 450.f}) map.addRoad(map.addNode({x, 0, -90}), through, lanesProfile({-1, 1}));

    std::vector<uint32_t> expected;
    for (size_t i = 0; i < std::size(cases); ++i)
        if (cases[i].found) expected.push_back(map.roads[i].id);
    std::vector<uint32_t> found;
    for (const BindingPoint& point : findBindingPoints(map, 1)) {
        found.push_back(point.road);
        EXPECT_EQ(glm::vec2(1, 0), point.dir);
        EXPECT_FALSE(point.atA);
    }
    EXPECT_EQ(expected, found);
}

TEST(BindingPoints, TheNextRoadKeepsTheLanesInLine) {
    BindingPoint end;
    end.profile = lanesProfile({-1, 1, 1});
    EXPECT_EQ(lanesProfile({-1, 1, 1}), continuationProfile(end, true)) << "head to tail";
    EXPECT_EQ(lanesProfile({-1, -1, 1}), continuationProfile(end, false)) << "both roads end at the seam";
}

TEST(BindingPoints, PointsNearTheEdgeMoveOntoIt) {
    const Terrain terrain;
    const struct {
        glm::vec2 from, to;
    } cases[] = {{{0, 0}, {0, 0}}, {{510, 5}, {512, 5}}, {{508, 5}, {508, 5}}, {{-511, -511}, {-512, -511}}};
    for (const auto& c : cases) EXPECT_EQ(c.to, snapToBoundary(terrain, c.from, 3)) << c.from.x;
}
