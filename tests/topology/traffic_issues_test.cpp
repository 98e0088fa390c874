#include "topology/traffic_issues.h"

#include <gtest/gtest.h>

#include "support/lane_geometry.h"
#include "support/maps.h"

namespace {

// The first road from the west and the second from the east, both towards the node between them.
Network jointMap(const std::vector<int>& west, const std::vector<int>& east) {
    Network map;
    const uint32_t node = map.addNode({0, 0, 0});
    map.addRoad(map.addNode({-100, 0, 0}), node, lanesProfile(west));
    map.addRoad(map.addNode({100, 0, 0}), node, lanesProfile(east));
    return map;
}

std::vector<std::string> messages(const Network& map) {
    std::vector<std::string> texts;
    for (const TrafficIssue& issue : trafficIssues(map, laneGeometry(map), map.nodes.front().id)) texts.push_back(issue.message);
    return texts;
}

using Texts = std::vector<std::string>;

TEST(TrafficIssues, TwoRoadsMustFitTogether) {
    const struct {
        std::vector<int> west, east;
        Texts texts;
    } cases[] = {
        {{-1, 1}, {-1, 1}, {}},
        {{1}, {-1}, {}},
        {{1}, {1}, {"road 3 and road 5 meet head-on here: both run into this point."}},
        {{-1}, {-1}, {"road 3 and road 5 run away from each other here: nothing drives into them."}},
        {{1}, {0}, {"Traffic on road 3 has nowhere to go here: the lanes beyond have no direction."}},
        {{0}, {1}, {"Traffic on road 5 has nowhere to go here: the lanes beyond have no direction."}},
        {{0}, {0}, {}},
        {{-1, 1}, {1}, {"Traffic on road 3 has nowhere to go here: the lanes beyond run the other way."}},
        {{1}, {-1, 1}, {"Traffic on road 5 has nowhere to go here: the lanes beyond run the other way."}},
        {{1, 1},
         {-1, -1, -1},
         {"2 lane(s) of road 3 run into 3 of road 5 with no lane change: end or add a lane before this point."}},
    };
    for (const auto& c : cases) EXPECT_EQ(messages(jointMap(c.west, c.east)), c.texts);
}

TEST(TrafficIssues, DeadEndsNeedAWayOut) {
    for (const bool twoWay : {false, true}) {
        Network map;
        const uint32_t end = map.addNode({0, 0, 0});
        map.addRoad(map.addNode({-100, 0, 0}), end, lanesProfile(twoWay ? std::vector{-1, 1} : std::vector{1}));
        EXPECT_EQ(messages(map), twoWay ? Texts{} : Texts{"One-way into a dead end: traffic on road 3 has no way out here."});
    }
}

TEST(TrafficIssues, EveryLaneOfAnIntersectionLeadsOn) {
    Network map = crossingMap();
    for (Road& road : map.roads) road.profile = lanesProfile({-1, 1});
    EXPECT_TRUE(messages(map).empty());

    const uint32_t north = map.roads[1].id, west = map.roads[0].id;
    for (const Road& road : map.roads) map.nodes[0].banned.emplace_back(road.id, north);
    map.roads[0].profile.lanes[1].turns = kTurnLeft;
    const std::vector<TrafficIssue> issues = trafficIssues(map, laneGeometry(map));
    ASSERT_EQ(issues.size(), 2u);
    EXPECT_EQ(issues[0].message, "Lane 2 of road " + std::to_string(west) + " has nowhere to go here.");
    EXPECT_EQ(issues[0].lane, 1);
    EXPECT_EQ(issues[1].message, "Nothing can drive into road " + std::to_string(north) + " from this intersection.");
}

TEST(TrafficIssues, DirectionsMatchAcrossALaneSplit) {
    Network map = splitMap();
    EXPECT_TRUE(messages(map).empty());
    map.roads[2].profile.lanes[0].dir = -1;
    EXPECT_EQ(messages(map),
              Texts{"3 lanes arrive at this lane split but 1 carries on: lane directions do not match across it."});
}

}  // namespace
