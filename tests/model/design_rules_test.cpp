#include "model/design_rules.h"

#include <gtest/gtest.h>

namespace {

Curve roadOver(const std::vector<glm::vec3>& points) { return buildCurve(points, nullptr, nullptr); }

}  // namespace

TEST(DesignRules, CurvesAndSpeedsAgree) {
    EXPECT_NEAR(design::minRadius(100, 0.06f), 455.1f, 0.1f);
    EXPECT_NEAR(design::minRadius(100, -0.04f), 696.8f, 0.1f);
    const struct { float radius, speed; } cases[] = {{10, 10}, {200, 60}, {design::minRadius(80, 0), 80}, {1e6f, 200}};
    for (const auto& c : cases) EXPECT_FLOAT_EQ(design::speedForRadius(c.radius, 0), c.speed) << c.radius;
}

TEST(DesignRules, GradesAndStopping) {
    const struct { float speed, grade; } cases[] = {{100, 0.05f}, {99.9f, 0.06f}, {60, 0.08f}, {40, 0.10f}, {39.9f, 0.12f}};
    for (const auto& c : cases) EXPECT_FLOAT_EQ(design::maxGrade(c.speed), c.grade) << c.speed;
    EXPECT_NEAR(design::stoppingSight(100, 0), 183.1f, 0.1f);
    EXPECT_GT(design::stoppingSight(100, -0.05f), design::stoppingSight(100, 0.05f));
    EXPECT_FLOAT_EQ(design::stoppingSight(100, -0.3f), design::stoppingSight(100, -0.2f));
}

TEST(DesignRules, OnlyTrafficLanesLimitTheSpeed) {
    Road road;
    road.profile.lanes = {{.type = LaneType::Parking, .dir = 1, .speed = 10}};
    EXPECT_FLOAT_EQ(design::speedLimit(road), 0);
    road.profile.lanes.push_back({.dir = 1, .speed = 50});
    EXPECT_FLOAT_EQ(design::speedLimit(road), 50);
}

TEST(DesignRules, SightEndsWithTheRoadOrTheWish) {
    const Network map;
    const Curve flat = roadOver({{0, 0, 0}, {200, 0, 0}});
    const struct {
        float s;
        int direction;
        float farthest, seen;
    } cases[] = {{0, 1, 1.9f, 0}, {0, 1, 7, 6}, {191, 1, 500, 8}, {5, -1, 500, 4}, {100, 1, 50, 50}};
    for (const auto& c : cases) EXPECT_FLOAT_EQ(design::sightDistance(map, flat, c.s, 0, c.direction, c.farthest), c.seen) << c.s;
}

TEST(DesignRules, CrestsAndHillsHideTheRoad) {
    Network map;
    const Curve crest = roadOver({{0, 0, 0}, {100, 8, 0}, {200, 0, 0}});
    const float overCrest = design::sightDistance(map, crest, 60, 0, 1, 500);
    EXPECT_GT(overCrest, 20);
    EXPECT_LT(overCrest, 100);

    // A hill inside a bend: seen past without it, not through it.
    const Curve bend = roadOver({{0, 0, 0}, {60, 0, 0}, {100, 0, 40}, {100, 0, 100}});
    EXPECT_GT(design::sightDistance(map, bend, 0, 0, 1, 500), 150);
    float* heights = map.terrain.mutableData();
    for (int z = 0; z < 50; ++z)
        for (int x = 0; x < 40; ++x) heights[(256 + 6 + z) * map.terrain.resX + 256 + x] = 20;
    const float pastHill = design::sightDistance(map, bend, 0, 0, 1, 500);
    EXPECT_GT(pastHill, 40);
    EXPECT_LT(pastHill, 120);
}
