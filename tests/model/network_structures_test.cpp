#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "support/maps.h"

namespace {

TEST(FillBarriers, StandWhereTheRoadStandsHigh) {
    Network map = bridgeMap();
    const uint32_t over = map.roads[0].id;
    map.barriers.push_back({map.nextId++, over, BarrierKind::GuardRail, 0, 9, BarrierLine::Median, 0});
    for (int again = 0; again < 2; ++again) {  // a second run replaces the first
        EXPECT_EQ(map.fillBarriers(over, BarrierKind::GuardRail), 2);
        ASSERT_EQ(map.barriers.size(), 3u);
    }
    const Curve curve = map.roadCurve(map.roads[0]);
    const Barrier &left = map.barriers[1], &right = map.barriers[2];
    EXPECT_TRUE(left.line == BarrierLine::LeftEdge && right.line == BarrierLine::RightEdge);
    for (const float end : {left.s0, left.s1}) EXPECT_NEAR(curve.at(end).pos.y, 1.8f, 0.4f);  // 1 m under a deck of 0.8
    EXPECT_EQ(map.fillBarriers(map.roads[1].id, BarrierKind::Fence), 0);
    EXPECT_EQ(map.fillBarriers(99, BarrierKind::Fence), 0);
}

TEST(FillPiers, StandUnderTheBridgeInACentredRow) {
    Network map = bridgeMap();
    const uint32_t over = map.roads[0].id;
    const int count = map.fillPiers(over, 20);
    EXPECT_EQ(count, int(map.piers.size()));
    EXPECT_GE(count, 8);
    const float length = map.roadCurve(map.roads[0]).length;
    EXPECT_NEAR(map.piers.front().s + map.piers.back().s, length, 0.5f);
    for (size_t i = 1; i < map.piers.size(); ++i) EXPECT_NEAR(map.piers[i].s - map.piers[i - 1].s, 20, 1e-3);

    map.tunnels.push_back({map.nextId++, over, 0, length, 0, false});
    EXPECT_EQ(map.fillPiers(over, 20), 0);  // none in a tunnel, and the old ones are gone
    EXPECT_TRUE(map.piers.empty());
}

TEST(FillPiers, LeaveTheRoadBelowFree) {
    constexpr float kSpacing = 4, kLeastRoom = 1;  // m
    for (const float widenedTo : {0.f, 5.f, -5.f}) {
        Network map = bridgeMap();
        const Road& over = map.roads[0];
        Profile& below = map.roads[1].profile;
        below.offset = widenedTo;
        const Curve curve = map.roadCurve(over), line = map.roadCurve(map.roads[1]);
        map.fillPiers(over.id, kSpacing);
        EXPECT_GT(map.piers.size(), 30u);
        float gap = 0;
        for (size_t i = 0; i < map.piers.size(); ++i) {
            if (i > 0) gap = std::max(gap, map.piers[i].s - map.piers[i - 1].s);
            float lateral;
            const float s = line.closest(curve.at(map.piers[i].s).pos, nullptr, &lateral);
            EXPECT_GE(std::max(below.edge(0, s) - lateral, lateral - below.edge(laneCount(below), s)), kLeastRoom) << widenedTo;
        }
        EXPECT_LT(gap, below.width() + 2 * kLeastRoom + kSpacing + 0.1f) << "the other side stays free, too";
    }
}

TEST(FillElevated, LeavesWhatStandsOnTheGround) {
    Network map = bridgeMap();
    const uint32_t over = map.roads[0].id, under = map.roads[1].id;
    const float length = map.roadCurve(map.roads[0]).length;
    map.barriers = {{900, under, BarrierKind::GuardRail, 0, 50, BarrierLine::LeftEdge, 0},
                    {901, over, BarrierKind::GuardRail, 0, length, BarrierLine::LeftEdge, 0}};
    map.piers = {{902, under, 20, 0, 0}, {903, over, 1, 0, 0}};
    EXPECT_EQ(0, map.fillBarriers(under, BarrierKind::GuardRail));
    EXPECT_EQ(0, map.fillPiers(under, 20));
    EXPECT_TRUE(map.barrier(900) && map.pier(902));
    map.fillPiers(over, 20);
    EXPECT_TRUE(map.pier(903)) << "the ramp lies on the ground";

    map.fillBarriers(over, BarrierKind::GuardRail);
    float covered = 0;
    for (const Barrier& barrier : map.barriers)
        if (barrier.road == over && barrier.line == BarrierLine::LeftEdge) covered += barrier.s1 - barrier.s0;
    EXPECT_NEAR(length, covered, 0.01f) << "before and behind the bridge the old rail stays";
}

TEST(FillPiers, EndsOnDamagedCoordinates) {
    for (const float far : {1e9f, 1e30f, INFINITY, NAN}) {
        Network map = bridgeMap();
        map.nodes[1].pos = {far, far, 0};
        map.roads[0].bankMode = Road::Bank::Automatic;
        map.fillPiers(map.roads[0].id, 20);
        map.fillBarriers(map.roads[0].id, BarrierKind::Fence);
    }
}

TEST(BarrierLateral, FollowsItsLine) {
    // 2.5 sidewalk, 3.5 against, 3.5 with, 2.5 sidewalk; a guard rail is 0.35 m wide.
    const Profile street = builtinProfiles()[0], divided = builtinProfiles()[2], raised = builtinProfiles()[15];
    const struct {
        const Profile& profile;
        BarrierLine line;
        float lateral, side;
    } cases[] = {
        {street, BarrierLine::LeftEdge, -6 + 0.175f, 1},
        {street, BarrierLine::RightEdge, 6 - 0.175f, -1},
        {street, BarrierLine::LeftCurb, -3.5f - 0.175f, 1},
        {street, BarrierLine::RightCurb, 3.5f + 0.175f, -1},
        {street, BarrierLine::Median, 0, 0},
        {street, BarrierLine::Offset, 0, 0},
        {divided, BarrierLine::Median, 0, 0},
        {raised, BarrierLine::LeftCurb, -1.5f + 0.175f, 1},
        {Profile(), BarrierLine::RightEdge, 0, -1},
    };
    for (const auto& c : cases) {
        Barrier barrier;
        barrier.line = c.line;
        barrier.shift = 0.5f;
        float side = 9;
        EXPECT_NEAR(barrierLateral(barrier, c.profile, 10, &side), c.lateral + 0.5f, 1e-4) << c.profile.name << int(c.line);
        EXPECT_EQ(side, c.side);
    }
}

}  // namespace
