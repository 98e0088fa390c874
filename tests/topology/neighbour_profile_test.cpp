#include "topology/neighbour_profile.h"

#include <gtest/gtest.h>

#include "support/maps.h"

TEST(NeighbourProfile, TakesTheLanesOfTheRoadThatGoesOn) {
    const Profile lanes = lanesProfile({-1, 1, 1});
    Network map;
    for (const glm::vec3 pos : {glm::vec3(0), glm::vec3(100, 0, 0), glm::vec3(200, 0, 0), glm::vec3(200, 0, 100)})
        map.addNode(pos);
    const uint32_t road = map.addRoad(1, 2, lanesProfile({1}));
    Profile found;
    EXPECT_FALSE(neighbourProfile(map, road, found));

    uint32_t neighbour = 0;
    const uint32_t next = map.addRoad(2, 3, lanes);
    map.roads.back().profile.easeA = {.a = 0, .len = 10, .d = {1, 1, 1, 1}, .gore = 5};
    ASSERT_TRUE(neighbourProfile(map, road, found, &neighbour));
    EXPECT_EQ(next, neighbour);
    EXPECT_TRUE(found == lanes);
    EXPECT_TRUE(found.easeA.d.empty() && found.easeA.gore == 0);

    std::swap(map.roads[1].a, map.roads[1].b);  // head to head
    ASSERT_TRUE(neighbourProfile(map, road, found));
    EXPECT_EQ(1, found.lanes[2].dir);
    EXPECT_EQ(-1, found.lanes[0].dir);
    EXPECT_EQ(-1, found.lanes[1].dir);
}
