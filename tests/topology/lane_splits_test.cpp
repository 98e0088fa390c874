#include "topology/lane_splits.h"
#include "topology/gores.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "support/maps.h"
#include "topology/lane_router.h"

namespace {

// A road from the west meets two others: one goes straight on to the east, the other leaves it by the given metres to the south
// within 200 m. Lanes as for `lanesProfile`, each road's own from the west to the east.
Network fork(const std::vector<int>& west, const std::vector<int>& straight, const std::vector<int>& south, float aside) {
    Network map;
    const uint32_t node = map.addNode({0, 0, 0});
    map.addRoad(map.addNode({-300, 0, 0}), node, lanesProfile(west));
    map.addRoad(node, map.addNode({300, 0, 0}), lanesProfile(straight));
    map.addRoad(node, map.addNode({200, 0, aside}), lanesProfile(south));
    return map;
}

void addSidewalks(Network& map) {
    for (Road& road : map.roads) {
        const Lane sidewalk{.type = LaneType::Sidewalk, .width = 2, .height = 0.15f};
        road.profile.insertLane(0, sidewalk, Marking::None);
        road.profile.insertLane(laneCount(road.profile), sidewalk, Marking::None);
    }
}

// How many lanes lead into the node without a single way on, or with several.
int strayLanes(const Network& map, uint32_t node) {
    const GeoCache geo = geometryOf(map);
    const LaneRouter router(map, geo);
    int stray = 0;
    for (const RoadEnd& end : roadEnds(map, geo, node))
        for (const int lane : end.inLanes) stray += router.next({end.road, lane, end.end == 1 ? 1 : -1}).size() != 1;
    return stray;
}

}  // namespace

TEST(LaneSplits, EveryLaneGoesOnWhereARoadDivides) {
    const struct {
        const char* what;
        std::vector<int> west, straight, south;
        float aside;
        size_t lanesWest;  // afterwards
    } cases[] = {
        {"a one-way road divides", {1, 1, 1}, {1, 1}, {1}, 30, 3},
        {"an exit without a lane of its own", {1, 1}, {1, 1}, {1}, 30, 3},
        {"an entrance without one", {-1, -1}, {-1, -1}, {-1}, 30, 3},
        {"a divided road begins", {-1, 1}, {-1}, {1}, 30, 2},
        {"a divided road with more lanes begins", {-1, 1}, {-1, -1}, {1, 1}, 30, 2},
    };
    for (const auto& c : cases)
        for (const bool left : {false, true})
            for (const bool town : {false, true}) {
                Network map = fork(c.west, c.straight, c.south, c.aside);
                if (left) map = mirrored(map);
                if (town) addSidewalks(map);
                ASSERT_EQ(makeLaneSplits(map), 1) << c.what;
                EXPECT_EQ(map.nodes[0].trunk, map.roads[0].id) << c.what;
                EXPECT_EQ(map.roads[0].profile.lanes.size(), c.lanesWest + 2 * town) << c.what;
                for (const size_t branch : {1, 2})
                    EXPECT_EQ(map.roads[branch].profile.lanes.size(), (branch == 1 ? c.straight : c.south).size() + 2 * town)
                        << c.what;
                EXPECT_EQ(strayLanes(map, map.nodes[0].id), 0) << c.what;
                EXPECT_LT(goreMismatch(map, map.nodes[0].id), 0.1f) << c.what;
            }
}

// At the gore, the sidewalk of each half lies over the other one's lane.
TEST(LaneSplits, SidewalksTakeNoLanesFromTheOtherBranch) {
    Network map = fork({-1, 1}, {-1}, {1}, 30);
    for (Road& road : map.roads)
        for (const int side : {0, laneCount(road.profile) + 1})
            road.profile.insertLane(side, {.type = LaneType::Sidewalk, .width = 2, .height = 0.15f}, Marking::None);
    ASSERT_EQ(makeLaneSplits(map), 1);
    for (const Road& road : map.roads) {
        const std::vector<Lane>& lanes = road.profile.lanes;
        EXPECT_EQ(std::count_if(lanes.begin(), lanes.end(), trafficLane), &road == &map.roads[0] ? 2 : 1);
    }
    EXPECT_EQ(strayLanes(map, map.nodes[0].id), 0);
}

TEST(LaneSplits, JunctionsStay) {
    const struct {
        const char* what;
        std::vector<int> west, straight, south;
        float aside;
        JunctionControl control = JunctionControl::Priority;
    } cases[] = {
        {"a side street", {1, 1}, {1}, {1}, 300},
        {"traffic crosses", {-1, 1}, {-1, 1}, {-1, 1}, 30},
        {"traffic changes sides", {-1, 1}, {1}, {-1}, 30},
        {"lights stop it", {1, 1}, {1}, {1}, 30, JunctionControl::Signals},
    };
    for (const auto& c : cases) {
        Network map = fork(c.west, c.straight, c.south, c.aside);
        map.nodes[0].control = c.control;
        EXPECT_EQ(makeLaneSplits(map), 0) << c.what;
        EXPECT_FALSE(map.nodes[0].split) << c.what;
        EXPECT_EQ(map.roads[0].profile.lanes.size(), c.west.size()) << c.what;
    }
}
