#include "model/network.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "support/maps.h"

namespace {

TEST(Network, OneCounterNumbersEverything) {
    Network map;
    EXPECT_EQ(map.addNode({0, 0, 0}), 1u);
    EXPECT_EQ(map.addRoad(1, 99, lanesProfile({1})), 2u);  // nothing asks for the end nodes
    EXPECT_EQ(map.addNode({0, 0, 0}), 3u);
    EXPECT_EQ(map.node(0), nullptr);
    EXPECT_EQ(map.node(2), nullptr);
    EXPECT_EQ(map.road(2)->b, 99u);

    map.nodes.push_back(Node());
    map.nodes.back().id = 2;  // out of order, as after joining roads
    std::swap(map.nodes[0], map.nodes[2]);
    for (uint32_t id : {1, 2, 3}) EXPECT_EQ(map.node(id)->id, id);
}

TEST(Network, IndexGivesTheAnswersOfTheScan) {
    Network map = cityMap(5), other = crossingMap();
    map.addRoad(3, 3, lanesProfile({1}));        // a loop
    map.addRoad(7, 4000000, lanesProfile({1}));  // into nowhere

    std::vector<std::vector<uint32_t>> roads;
    std::vector<int> degrees;
    for (const Node& node : map.nodes) {
        roads.push_back(map.roadsAt(node.id));
        degrees.push_back(map.degree(node.id));
    }
    EXPECT_EQ(degrees[2], int(roads[2].size()) + 1);
    const int otherDegree = other.degree(1);

    const Network::IndexScope scope(map);
    const auto expectSame = [&] {
        for (size_t i = 0; i < map.nodes.size(); ++i) {
            EXPECT_EQ(map.roadsAt(map.nodes[i].id), roads[i]);
            EXPECT_EQ(map.degree(map.nodes[i].id), degrees[i]);
        }
        EXPECT_EQ(map.roadsAt(4000000).size(), 1u);
        EXPECT_EQ(map.degree(4000001), 0);
    };
    expectSame();
    {
        const Network::IndexScope inner(other);
        expectSame();
        EXPECT_EQ(other.degree(1), otherDegree);
    }
    expectSame();
    std::thread([&] {
        const Network::IndexScope shared(scope);
        expectSame();
    }).join();
}

TEST(Network, IndexIsInForceOnlyWhileItsScopeLives) {
    Network map = crossingMap();
    const uint32_t centre = map.nodes[0].id;
    {
        const Network::IndexScope outer(map);
        map.roads[0].b = map.roads[0].a;  // the index must not see this
        {
            const Network::IndexScope inner(map);
            EXPECT_EQ(map.degree(centre), 3);
        }
        EXPECT_EQ(map.degree(centre), 4);
    }
    EXPECT_EQ(map.degree(centre), 3);
}

TEST(Network, FindsElementsInWhateverOrderTheyStand) {
    Network map = cityMap(3);
    std::reverse(map.nodes.begin(), map.nodes.end());
    std::rotate(map.roads.begin(), map.roads.begin() + 5, map.roads.end());
    const auto expectFound = [&] {
        for (const Node& node : map.nodes) EXPECT_EQ(&node, map.node(node.id));
        for (const Road& road : map.roads) EXPECT_EQ(&road, map.road(road.id));
        EXPECT_EQ(nullptr, map.node(map.nextId));
        EXPECT_EQ(nullptr, map.road(map.nodes[0].id));
    };
    expectFound();
    const Network::IndexScope scope(map);
    expectFound();
}

TEST(Network, SplitsAreNoIntersections) {
    const Network fork = splitMap(), crossing = crossingMap(3);
    EXPECT_FALSE(fork.nodes[0].isIntersection(fork));
    EXPECT_TRUE(crossing.nodes[0].isIntersection(crossing));
    EXPECT_FALSE(crossing.nodes[1].isIntersection(crossing));
}

TEST(Network, ClearKeepsWhatBelongsToTheUser) {
    Network map = tunnelMap();
    map.country = "de";
    map.library = builtinProfiles();
    map.routes.emplace_back();
    map.underlays.emplace_back();
    map.clear();
    EXPECT_EQ(map.nextId, 1u);
    EXPECT_TRUE(map.nodes.empty() && map.roads.empty() && map.tunnels.empty() && !map.terrain.heights);
    EXPECT_TRUE(map.country == "de" && !map.library.empty() && !map.routes.empty() && !map.underlays.empty());
}

TEST(Network, DesignSpeedIsTheHighestLimit) {
    Road road;
    road.profile = lanesProfile({-1, 1, 1});
    EXPECT_EQ(designSpeed(road), 80);
    road.profile.lanes[0].speed = 50;
    road.profile.lanes[2].speed = 70;
    road.profile.lanes[2].type = LaneType::Parking;
    EXPECT_EQ(designSpeed(road), 70);
}

TEST(Network, AreasKnowTheirInside) {
    Area area;
    area.pts = {{0, 0}, {10, 0}};
    EXPECT_FALSE(insideArea(area, 5, 0));
    area.pts = {{0, 0}, {10, 0}, {10, 4}, {5, 1}, {0, 4}};  // a notch from the far side
    EXPECT_TRUE(insideArea(area, 1, 1));
    EXPECT_TRUE(insideArea(area, 5, 0.5f));
    EXPECT_FALSE(insideArea(area, 5, 2));
    EXPECT_FALSE(insideArea(area, 11, 1));
}

}  // namespace
