#include "model/profile.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

const std::vector<Profile>& presets() {
    static const std::vector<Profile> all = builtinProfiles();
    return all;
}

// Everything that a profile may carry, and no two values alike.
Profile richProfile() {
    Profile profile = presets()[2];
    const int n = static_cast<int>(profile.lanes.size());
    profile.offset = 0.7f;
    profile.pin = 2;
    profile.marks[2] = Marking::SolidDashedWhite;
    profile.lanes[1].lightsLeft = true;
    profile.lanes[4].treesRight = true;
    profile.addRamp(0, 3, 20, 10, 0, 0.5f, TaperShape::GentleStart);
    profile.addRamp(3, n, 60, 30, 0, -0.25f, TaperShape::GentleEnd);
    profile.paintMark(5, 10, 40, Marking::DashedSolidYellow);
    profile.easeA = {0, 15, {1, 2, 3, 4, 5, 6, 7, 8}, 0};
    return profile;
}

void expectSameEdges(const Profile& a, float sa, const Profile& b, float sb, const char* what) {
    const std::vector<float> ea = edgesAt(a, sa), eb = edgesAt(b, sb);
    ASSERT_EQ(ea.size(), eb.size());
    for (size_t i = 0; i < ea.size(); ++i) EXPECT_NEAR(ea[i], eb[i], 1e-3f) << what << ", boundary " << i << " at " << sa;
}

}  // namespace

TEST(Profile, BuiltinPresetsAreSound) {
    ASSERT_EQ(presets().size(), 16u);
    EXPECT_EQ(presets()[0].name, "2-lane street");
    for (const Profile& profile : presets()) {
        EXPECT_EQ(profile.marks.size(), profile.lanes.size() + 1) << profile.name;
        EXPECT_FALSE(profile.shaped() || profile.spanned()) << profile.name;
    }
    const Profile& highway = presets()[4];
    EXPECT_EQ(highway.lanes.at(5).type, LaneType::Barrier);
    EXPECT_EQ(highway.marks.at(4), Marking::SolidYellow);
    EXPECT_EQ(highway.marks.at(7), Marking::SolidYellow);
}

TEST(Profile, BoundariesNeverCross) {
    Profile street = presets()[0];
    street.addRamp(2, 2, 50, 20, 0, -9, TaperShape::Straight);
    EXPECT_FLOAT_EQ(street.laneWidthAt(1, 80), 0);
    EXPECT_FLOAT_EQ(street.edge(2, 80), street.edge(1, 80));
    EXPECT_FLOAT_EQ(street.laneWidthAt(1, 0), 3.5f);
    EXPECT_FLOAT_EQ(street.laneWidthAt(-1, 0), 0);
    EXPECT_FLOAT_EQ(street.laneWidthAt(4, 0), 0);
    EXPECT_FLOAT_EQ(street.edge(-5, 0), -6);
    EXPECT_FLOAT_EQ(street.edge(99, 0), 6);
}

// Turning a road round twice must give the same road, and once must not let other drivers cross its lines.
TEST(Profile, MirroredTwiceIsUnchanged) {
    const Profile before = richProfile();
    Profile profile = before;
    profile.mirror();
    EXPECT_EQ(profile.marks[5], Marking::DashedSolidWhite);
    EXPECT_EQ(profile.spans[2][0].marking, Marking::SolidDashedYellow);
    for (const float s : {0.f, 25.f, 70.f})
        for (int i = 0; i <= 7; ++i) EXPECT_NEAR(profile.edge(i, s), -before.edge(7 - i, s), 1e-4f);

    profile.mirror();
    EXPECT_TRUE(profile == before);
    EXPECT_EQ(profile.pin, before.pin);
    EXPECT_EQ(profile.shape, before.shape);
    EXPECT_EQ(profile.spans, before.spans);
    EXPECT_EQ(profile.easeA.d, before.easeA.d);
    EXPECT_TRUE(profile.lanes[1].lightsLeft && profile.lanes[4].treesRight);

    Profile middle;
    middle.mirror();
    EXPECT_FALSE(std::signbit(middle.offset)) << "it would read -0.00 m";
}

TEST(Profile, InsertedLanesKeepTheirWidthAlongTheRoad) {
    for (int i = 0; i <= 7; ++i) {
        Profile profile = richProfile();
        profile.easeA = {};
        profile.insertLane(i, Lane{.width = 3}, Marking::SolidWhite);
        ASSERT_EQ(profile.marks.size(), 9u);
        EXPECT_EQ(profile.marks[i], Marking::SolidWhite);
        for (const float s : {0.f, 25.f, 200.f}) EXPECT_NEAR(profile.laneWidthAt(i, s), 3, 1e-4f) << i << " at " << s;
    }
}

TEST(Profile, ThePinStaysOnItsBoundary) {
    Profile street = presets()[0];
    street.pin = 4;
    const Profile narrow = street;
    street.insertLane(99, Lane{}, Marking::None);
    EXPECT_EQ(street.pin, 5);
    street.keepPin(narrow);
    EXPECT_FLOAT_EQ(street.pinAt(), narrow.pinAt());

    street.eraseLane(0);
    EXPECT_EQ(street.pin, 4);
    EXPECT_EQ(street.marks[1], Marking::DoubleYellow) << "the first lane takes the outer edge with it";
}

TEST(Profile, AFrozenProfileIsTheSectionAtThatStation) {
    const Profile profile = richProfile();
    for (const float s : {0.f, 7.f, 25.f, 75.f, 300.f}) {
        const Profile frozen = profile.at(s);
        EXPECT_FALSE(frozen.shaped() || frozen.spanned());
        expectSameEdges(profile, s, frozen, 0, "frozen");
        EXPECT_EQ(frozen.marks[5], profile.markAt(5, s));
    }
}

TEST(Profile, TheCarriagewayLiesBetweenTheKerbs) {
    const struct {
        int preset;
        float left, right;
    } cases[] = {{0, -3.5f, 3.5f}, {4, -14.9f, 14.9f}, {15, -1.5f, 1.5f}};
    for (const auto& c : cases) {
        float left, right;
        presets()[c.preset].carriageway(left, right);
        EXPECT_NEAR(left, c.left, 1e-4f) << presets()[c.preset].name;
        EXPECT_NEAR(right, c.right, 1e-4f) << presets()[c.preset].name;
    }
}

TEST(Profile, OnlyCarsAndBusesWithADirectionAreTraffic) {
    EXPECT_FALSE(trafficLane({.type = LaneType::Driving, .dir = 0}));
    EXPECT_FALSE(trafficLane({.type = LaneType::Bike, .dir = 1}));
    EXPECT_TRUE(trafficLane({.type = LaneType::Bus, .dir = -1}));
}

TEST(Profile, HeightsFollowTheLanes) {
    const Profile street = presets()[0];
    const struct { float t, height; } cases[] = {{-20, 0.15f}, {-5, 0.15f}, {0, 0}, {3.4f, 0}, {4, 0.15f}, {20, 0.15f}};
    for (const auto& c : cases) EXPECT_FLOAT_EQ(street.heightAt(10, c.t), c.height) << c.t;
    EXPECT_FLOAT_EQ(Profile{}.heightAt(0, 0), 0);
}

TEST(ProfileShape, ARampMovesBoundariesBetweenItsEnds) {
    Profile street = presets()[0];
    street.addRamp(3, 4, 10, 20, 1, 2, TaperShape::Straight);
    ASSERT_EQ(street.shape[3].size(), 2u);
    EXPECT_FLOAT_EQ(street.edge(3, 0), 4.5f);
    EXPECT_FLOAT_EQ(street.edge(3, 20), 5);
    EXPECT_FLOAT_EQ(street.edge(3, 99), 5.5f);

    // Another one across it adds up, and the old keys stay where they were.
    street.addRamp(3, 3, 5, 40, 0, 1, TaperShape::Straight);
    EXPECT_EQ(street.shape[3].size(), 4u);
    EXPECT_FLOAT_EQ(street.edge(3, 30), 5.5f + 25 / 40.f);
}

TEST(ProfileShape, AnEdgePointMovesAllBeyondItAndGoesAgain) {
    Profile street = presets()[0];
    street.moveEdge(2, 1, 50, 0.5f, TaperShape::Straight);
    street.moveEdge(2, 1, 50.04f, 0.5f, TaperShape::GentleEnd);
    ASSERT_EQ(street.shape[3].size(), 1u);
    EXPECT_EQ(street.shape[3][0].shape, TaperShape::Straight);
    EXPECT_FLOAT_EQ(street.edge(3, 50), 4.5f);
    EXPECT_FLOAT_EQ(street.edge(4, 50), 7);
    EXPECT_FLOAT_EQ(street.edge(2, 50), 0);

    street.removeEdgePoint(2, 1, 50);
    EXPECT_FALSE(street.shaped());
    EXPECT_TRUE(street.shape.empty());
}

TEST(ProfileShape, BakingAnEaseMovesNothing) {
    const Profile eased = richProfile();
    for (const bool endB : {false, true}) {
        Profile plain = presets()[2];
        (endB ? plain.easeB : plain.easeA) = {30, 15, eased.easeA.d, 7};
        Profile baked = plain;
        baked.bakeEase(endB);
        EXPECT_FALSE(baked.easeA.active() || baked.easeB.active());
        EXPECT_FLOAT_EQ((endB ? baked.easeB : baked.easeA).gore, 7);
        for (float s = 0; s < 60; s += 2.5f) expectSameEdges(plain, s, baked, s, "baked");
    }
}

TEST(ProfileShape, ReversingRunsTheSameSectionBackwards) {
    const Profile before = richProfile();
    Profile reversed = before;
    reversed.reverseShape(100);
    for (float s = 0; s <= 100; s += 2.5f) {
        expectSameEdges(before, s, reversed, 100 - s, "reversed");
        EXPECT_EQ(before.markAt(5, s + 0.1f), reversed.markAt(5, 99.9f - s)) << s;
    }
}

TEST(ProfileShape, SplittingKeepsBothParts) {
    for (const float cut : {5.f, 15.f, 25.f, 50.f, 75.f, 95.f}) {
        Profile whole = richProfile();
        whole.easeB = {80, 10, {1, 1, 1, 1, 1, 1, 1, 1}, 0};
        Profile head = whole, tail = whole;
        head.splitShape(cut, tail);
        // Only at the keys and the cut: a curve that is cut in two is a curve of its own on either side.
        for (const float s : {0.f, 15.f, 20.f, 30.f, 60.f, 90.f, 100.f, cut}) {
            if (s <= cut) expectSameEdges(whole, s, head, s, "head");
            if (s >= cut) expectSameEdges(whole, s, tail, s - cut, "tail");
        }
        for (const float s : {5.f, 12.f, 39.f, 41.f}) {
            const Marking now = s < cut ? head.markAt(5, s) : tail.markAt(5, s - cut);
            EXPECT_EQ(now, whole.markAt(5, s)) << s << " cut at " << cut;
        }
    }
}

TEST(ProfileShape, StationsNameEveryChangeOnce) {
    EXPECT_TRUE(presets()[0].shapeStations().empty());
    EXPECT_EQ(richProfile().shapeStations(), (std::vector<float>{0, 15, 20, 30, 60, 90}));
}

TEST(ProfileMarks, PaintingRestylesAStretch) {
    const auto W = Marking::SolidWhite, Y = Marking::DoubleYellow;
    struct Stroke {
        float from, to;
        Marking marking;
    };
    const struct {
        const char* what;
        std::vector<Stroke> strokes;
        std::vector<MarkSpan> runs;
    } cases[] = {
        {"nothing painted", {}, {{0, 100, Y}}},
        {"too short to be meant", {{10, 10.04f, W}}, {{0, 100, Y}}},
        {"backwards", {{30, 10, W}}, {{0, 10, Y}, {10, 30, W}, {30, 100, Y}}},
        {"own marking cuts a gap", {{10, 40, W}, {20, 30, Y}}, {{0, 10, Y}, {10, 20, W}, {20, 30, Y}, {30, 40, W}, {40, 100, Y}}},
        {"neighbours join", {{10, 20, W}, {20, 30, W}}, {{0, 10, Y}, {10, 30, W}, {30, 100, Y}}},
        {"slivers go", {{10, 40, W}, {10.03f, 50, Marking::None}}, {{0, 10.03f, Y}, {10.03f, 50, Marking::None}, {50, 100, Y}}},
        {"past the ends", {{-5, 200, W}}, {{0, 100, W}}},
    };
    for (const auto& c : cases) {
        Profile street = presets()[0];
        for (const Stroke& stroke : c.strokes) street.paintMark(2, stroke.from, stroke.to, stroke.marking);
        EXPECT_EQ(street.markRuns(2, 0, 100), c.runs) << c.what;

        street.paintMark(2, -10, 300, Y);
        EXPECT_TRUE(street.spans.empty()) << c.what;
    }
}
