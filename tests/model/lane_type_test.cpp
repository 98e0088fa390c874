#include "model/lane_type.h"

#include <gtest/gtest.h>

// A sidewalk runs nowhere. What is made of it runs like the lane beside it, and a track like the lane that it was.
TEST(LaneType, VehiclesRunLikeThoseBesideThem) {
    const struct {
        LaneType type;
        int left, lane, right;  // directions after the change, in lanes 0, 1 and 3
    } cases[] = {
        {LaneType::Bus, -1, -1, 1},     {LaneType::Bike, -1, -1, 1},    {LaneType::Tram, -1, -1, 1},
        {LaneType::Driving, -1, -1, 1}, {LaneType::Sidewalk, 0, -1, 0},
    };
    for (const auto& c : cases) {
        Profile profile = builtinProfile("2-lane street");
        for (const int lane : {0, 1, 3}) setLaneType(profile, lane, c.type);
        EXPECT_EQ(profile.lanes[0].dir, c.left) << int(c.type);
        EXPECT_EQ(profile.lanes[1].dir, c.lane) << int(c.type);
        EXPECT_EQ(profile.lanes[3].dir, c.right) << int(c.type);
        EXPECT_EQ(profile.lanes[0].height, laneInfo(c.type).height) << int(c.type);
    }
    Profile alley = builtinProfile("Alley");
    setLaneType(alley, 0, LaneType::Bus);
    EXPECT_EQ(alley.lanes[0].dir, 0) << "nothing beside it";
}
