#include "topology/lane_operations.h"

#include <gtest/gtest.h>

namespace {

// Shoulder and sidewalk beside two lanes each way.
Profile avenue() {
    Profile profile;
    const Lane sidewalk{.type = LaneType::Sidewalk, .width = 2.5f, .height = 0.15f};
    const Lane shoulder{.type = LaneType::Shoulder, .width = 2.5f};
    const Lane back{.dir = -1}, forth{.dir = 1};
    profile.lanes = {sidewalk, shoulder, back, back, forth, forth, shoulder, sidewalk};
    profile.marks = {Marking::None,        Marking::None,       Marking::SolidWhite, Marking::DashedWhite, Marking::DoubleYellow,
                     Marking::DashedWhite, Marking::SolidWhite, Marking::None,       Marking::None};
    return profile;
}

constexpr float kRoad = 200;  // m

}  // namespace

TEST(LaneOperations, EveryChangeKeepsTheOtherLanesWide) {
    const struct {
        LaneOp op;
        int lane, side;
        int changed;          // index of the narrowing lane afterwards
        float before, after;  // its width before and after the taper
    } cases[] = {
        {LaneOp::Ends, 5, 1, 5, 3.5f, 0},       {LaneOp::Begins, 5, 1, 5, 0, 3.5f},    {LaneOp::Ends, 2, -1, 2, 3.5f, 0},
        {LaneOp::AddAfter, 5, 1, 6, 0, 3.5f},   {LaneOp::AddBefore, 5, 1, 6, 3.5f, 0}, {LaneOp::AddAfter, 5, -1, 5, 0, 3.5f},
        {LaneOp::AddBefore, 2, -1, 2, 3.5f, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "op " << int(c.op) << " lane " << c.lane << " side " << c.side);
        Profile profile = avenue();
        std::string note;
        ASSERT_TRUE(laneOperation(profile, {c.op, c.lane, c.side, 100}, kRoad, nullptr, &note));
        EXPECT_EQ(note, "");
        for (int i = 0; i < int(profile.lanes.size()); ++i) {
            const bool changed = i == c.changed;
            EXPECT_NEAR(profile.laneWidthAt(i, 85), changed ? c.before : profile.lanes[i].width, 1e-4f) << i;
            EXPECT_NEAR(profile.laneWidthAt(i, 115), changed ? c.after : profile.lanes[i].width, 1e-4f) << i;
        }
        // Only what lies beyond the change moves.
        const int still = c.side > 0 ? 0 : static_cast<int>(profile.lanes.size());
        for (const float s : {0.f, 100.f, 200.f}) EXPECT_NEAR(profile.edge(still, s), -12 * c.side, 1e-4f) << s;
    }
}

TEST(LaneOperations, AddedLanesKeepTheOuterLineOutside) {
    for (const int lane : {2, 5}) {
        Profile profile = avenue();
        ASSERT_TRUE(laneOperation(profile, {LaneOp::AddAfter, lane, laneOutside(profile, lane), 100}, kRoad));
        EXPECT_EQ(profile.marks[2], Marking::SolidWhite);
        EXPECT_EQ(profile.marks[lane == 2 ? 3 : 6], Marking::DashedWhite);
        EXPECT_EQ(profile.marks[7], Marking::SolidWhite);
    }
}

// Oncoming traffic decides, wherever the middle of the carriageway lies; seen from the road's other end all is the other way.
TEST(LaneOperations, TheOutsideIsAwayFromOncomingTraffic) {
    constexpr int back = -1, forth = 1, none = 0;
    const struct {
        std::vector<int> traffic;
        int lane, outside;
        bool drivesLeft = false;
    } cases[] = {
        {{back, forth, forth}, 1, 1},   {{back, forth, forth, forth}, 1, 1}, {{forth, forth, back}, 1, -1, true},
        {{forth, forth, forth}, 0, -1}, {{none, forth, none}, 1, 1},         {{none, forth, none}, 1, -1, true},
    };
    for (const auto& c : cases) {
        Profile profile;
        for (const int dir : c.traffic) profile.lanes.push_back({.dir = dir});
        profile.fixup();
        EXPECT_EQ(laneOutside(profile, c.lane, c.drivesLeft), c.outside);
        profile.mirror();
        EXPECT_EQ(laneOutside(profile, int(c.traffic.size()) - 1 - c.lane, c.drivesLeft), -c.outside);
    }
}

TEST(LaneOperations, AWideShoulderDoesNotChangeTheOutside) {
    const Lane lane{.dir = 1}, narrow{.type = LaneType::Shoulder, .width = 0.5f}, wide{.type = LaneType::Shoulder, .width = 2.5f};
    for (const auto& lanes : {std::vector{narrow, lane, wide}, std::vector{wide, lane, narrow}, std::vector{lane, wide}}) {
        Profile ramp;
        ramp.lanes = lanes;
        ramp.fixup();
        const int driven = lanes[0].type == LaneType::Shoulder;
        EXPECT_EQ(laneOutside(ramp, driven, false), 1);
        EXPECT_EQ(laneOutside(ramp, driven, true), -1);
    }
}

// The second lane opens before the first, which has taken the shoulder: the road widens for it.
TEST(LaneOperations, NoRoomIsTakenTwice) {
    for (const int side : {-1, 1}) {
        Profile profile = builtinProfile("Highway 3+3");
        int lane = side > 0 ? 9 : 1;
        for (const float s : {600.f, 300.f}) {
            ASSERT_TRUE(
                laneOperation(profile, {.op = LaneOp::AddAfter, .lane = lane, .side = side, .s = s, .takeRoom = true}, 1000));
            lane += side < 0;
        }
        for (int i = 0; i < laneCount(profile); ++i)
            EXPECT_TRUE(!trafficLane(profile.lanes[i]) || std::abs(profile.laneWidthAt(i, 800) - 3.7f) < 0.001f) << i;
    }
}

TEST(LaneOperations, TapersFitTheRoad) {
    const struct {
        float s, taper, road;
        const char* note;
        float start, end;
    } cases[] = {
        {10, 0, 20, "taper shortened to 18 m to fit the road", 1, 19},
        {2, 12, 200, "moved to fit on the road", 1, 13},
        {199, 12, 200, "moved to fit on the road", 187, 199},
        {100, 0, 200, "", 86, 114},
    };
    for (const auto& c : cases) {
        Profile profile = avenue();
        std::string note;
        ASSERT_TRUE(laneOperation(profile, {LaneOp::Ends, 5, 1, c.s, c.taper, TaperShape::Straight}, c.road, nullptr, &note));
        EXPECT_EQ(note, c.note);
        EXPECT_EQ(profile.shapeStations(), (std::vector<float>{c.start, c.end}));
    }
}

TEST(LaneOperations, TakesRoomFromTheEdgeLanes) {
    Profile profile = avenue();
    std::string note;
    ASSERT_TRUE(laneOperation(profile, {.op = LaneOp::AddAfter, .lane = 5, .s = 100, .takeRoom = true}, kRoad, nullptr, &note));
    EXPECT_EQ(note, "3.5 m taken from the Shoulder, Sidewalk");
    EXPECT_NEAR(profile.laneWidthAt(7, 150), 0, 1e-4f);
    EXPECT_NEAR(profile.laneWidthAt(8, 150), 1.5f, 1e-4f);
    EXPECT_NEAR(profile.edge(9, 150), profile.edge(9, 0), 1e-4f) << "the road is no wider";

    Profile divided = avenue();
    divided.lanes[6].type = LaneType::Median;
    ASSERT_TRUE(laneOperation(divided, {.op = LaneOp::AddAfter, .lane = 5, .s = 100, .takeRoom = true}, kRoad, nullptr, &note));
    EXPECT_EQ(note, "");
}

TEST(LaneOperations, RefusalsChangeNothing) {
    Profile ended = avenue();
    ASSERT_TRUE(laneOperation(ended, {LaneOp::Ends, 5, 1, 100, 20}, kRoad));
    Profile begun = avenue();
    ASSERT_TRUE(laneOperation(begun, {LaneOp::Begins, 5, 1, 50, 20}, kRoad));
    Profile gentle = avenue();
    ASSERT_TRUE(laneOperation(gentle, {LaneOp::AddAfter, 5, 1, 100, 60}, kRoad));
    Profile narrow = avenue();
    narrow.lanes[5].width = 0.4f;
    const struct {
        const Profile& profile;
        LaneOp op;
        int lane;
        float s, road;
        const char* error;
    } cases[] = {
        {ended, LaneOp::Ends, 8, 50, kRoad, "No such lane."},
        {narrow, LaneOp::Ends, 5, 50, kRoad, "The lane is too narrow to change."},
        {ended, LaneOp::Ends, 5, 2, 3.9f, "The road is too short for a lane change."},
        {ended, LaneOp::Ends, 4, 95, kRoad, "Another lane change overlaps this one: move it along the road."},
        {gentle, LaneOp::Ends, 5, 95, kRoad, "Another lane change overlaps this one: move it along the road."},
        {ended, LaneOp::Ends, 5, 150, kRoad, "The lane is not there before this point."},
        {ended, LaneOp::Begins, 5, 150, kRoad, "The lane is not there after this point."},
        {ended, LaneOp::Ends, 5, 50, kRoad, "The lane is closed there already: remove that lane change first."},
        {begun, LaneOp::Begins, 5, 150, kRoad, "The lane is closed there already: remove that lane change first."},
        {ended, LaneOp::Begins, 4, 160, kRoad, "No lane of its direction would be left there: use \"Add a lane\" instead."},
        {ended, LaneOp::AddAfter, 5, 150, kRoad, "The lane is not at full width where the new lane would open beside it."},
    };
    for (const auto& c : cases) {
        Profile profile = c.profile;
        std::string error;
        EXPECT_FALSE(laneOperation(profile, {c.op, c.lane, 1, c.s, 20}, c.road, &error));
        EXPECT_EQ(error, c.error);
        EXPECT_TRUE(profile == c.profile && profile.shape == c.profile.shape) << c.error;
    }
    // Tapers that only touch are fine.
    EXPECT_TRUE(laneOperation(ended, {LaneOp::Begins, 4, 1, 80, 20}, kRoad));
}

TEST(LaneOperations, SketchedPathsBecomeLaneChanges) {
    for (const int side : {-1, 1}) {
        SCOPED_TRACE(side);
        Profile profile = avenue();
        const int lane = side > 0 ? 5 : 2;
        const float edge = 7 * side;
        // Along the edge, a lane's width outside, back, a lane's width inside, back.
        const std::vector<glm::vec2> path = {{0, edge},   {40, edge + 3 * side},  {80, edge + 3 * side},
                                             {100, edge}, {140, edge - 3 * side}, {170, edge - 3 * side},
                                             {195, edge}};
        std::string text;
        EXPECT_EQ(carveProfile(profile, lane, side, path, &text), 4);
        EXPECT_EQ(text, "lane added, added lane ends, lane ends, lane returns");
        const int outer = side > 0 ? 7 : 2;  // the boundary of the carriageway, with the added lane
        const struct { float s, moved; } cases[] = {{0, 0}, {60, 3.5f}, {105, 0}, {160, -3.5f}, {200, 0}};
        for (const auto& c : cases) EXPECT_NEAR(profile.edge(outer, c.s), edge + side * c.moved, 0.05f) << c.s;
    }
}
