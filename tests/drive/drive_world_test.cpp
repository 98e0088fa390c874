// What stops a car and what carries it.

#include "drive/drive_world.h"

#include <gtest/gtest.h>

#include "support/test_drive.h"

namespace {

constexpr DriveInput kThrottle{.throttle = true};

Barrier barrierOn(Network& map, const Road& road, BarrierLine line) {
    Barrier barrier;
    barrier.id = map.nextId++;
    barrier.road = road.id;
    barrier.kind = BarrierKind::Concrete;
    barrier.s1 = 1000;
    barrier.line = line;
    return barrier;
}

Network sunkenRoad(float depth) {
    Network map = longRoad();
    raiseGround(map.terrain, depth);
    return map;
}

}  // namespace

TEST(DriveWorld, KnowsBridgesFromWhatLiesUnderThem) {
    const Stage stage(bridgeMap());
    const World world(stage.map, stage.geo);
    EXPECT_NEAR(0, world.height({150, 0}, 0.3f), 0.05f);
    EXPECT_NEAR(8, world.height({150, 0}, 8.3f), 0.5f);
    EXPECT_FALSE(world.surface({150, 0}, -2));
    EXPECT_NEAR(8, world.height({150, 0}, -2), 0.5f);
}

TEST(DriveWorld, AHillOverATunnelCarries) {
    TestDrive above(tunnelMap(), {200, 100, -40}, kNorth + 3.14159f, 10);
    const float top = above.car.pos.y;
    ASSERT_GT(top, 20);
    while (above.car.pos.z < 30) {
        above.step({.throttle = above.car.speed() < 10});
        ASSERT_NEAR(top, above.car.pos.y, 1) << above.car.pos.z;
    }

    TestDrive inside(tunnelMap(), {50, 0, 2}, kEast);
    while (inside.car.pos.x < 350) {
        inside.step({.throttle = inside.car.speed() < 15});
        ASSERT_NEAR(kRideHeight, inside.car.pos.y, 0.3f) << inside.car.pos.x;
    }
}

TEST(DriveWorld, GroundBesideASunkenRoadIsAWall) {
    for (const float depth : {1.2f, 1.7f, 5.f, 20.f}) {
        TestDrive test(sunkenRoad(depth), {100, 0.1f, 0}, kEast + 0.3f, 20);
        for (int i = 0; i < 600; ++i) {
            test.step(kThrottle);
            ASSERT_LT(test.car.pos.y, 0.7f) << depth << " m at " << test.car.pos.x;
            ASSERT_LT(std::abs(test.car.pos.z), 10) << depth;
        }
    }
}

TEST(DriveWorld, ABankHoldsACarWhereItMeetsIt) {
    for (const float steepness : {0.8f, 1.2f, 3.f})
        for (const float speed : {5.f, 20.f, 40.f})
            for (const float heading : {kEast, kEast + 0.6f, kWest}) {  // also backwards
                Network map;
                setGround(map.terrain, [&](float x, float) { return std::clamp(steepness * x, 0.f, 6.f); });
                TestDrive test(std::move(map), {-15, 0, 0}, heading, heading == kWest ? -speed : speed);
                for (int i = 0; i < 360; ++i) {
                    const glm::vec3 before = test.car.pos;
                    const float driven = std::max(test.car.speed(), speed / 4) / 120;
                    test.step({.throttle = heading != kWest, .brake = heading == kWest});
                    ASSERT_LT(before.x - test.car.pos.x, driven + 0.1f) << steepness << ", " << speed << " m/s at " << before.x;
                }
            }
}

TEST(DriveWorld, NobodyFallsThroughTheMap) {
    TestDrive test(hillside(0), {0, 0, 0}, kEast);
    test.car.pos.y = -3;  // pressed into a slope
    test.car.vel.y = -1;
    test.drive(5, kThrottle);
    EXPECT_GT(test.car.pos.y, -3.5f);
}

TEST(DriveWorld, BarriersHoldAtAnySpeed) {
    for (const float speed : {10.f, 30.f, 65.f}) {
        Network map = longRoad();
        map.barriers = {barrierOn(map, map.roads[0], BarrierLine::LeftEdge),
                        barrierOn(map, map.roads[0], BarrierLine::RightEdge)};
        TestDrive test(std::move(map), {100, 0, 0}, kEast + 0.7f, speed);
        for (int i = 0; i < 360; ++i) {
            test.step(kThrottle);
            ASSERT_LT(std::abs(test.car.pos.z), 6.5f) << speed << " m/s";
        }
    }
}

TEST(DriveWorld, PostsStopACarUnlessTheyStandOnACarriageway) {
    for (const bool onCarriageway : {false, true}) {
        Network map = longRoad();
        map.signs.push_back({map.nextId++, map.roads[0].id, 200, onCarriageway ? 1.75f : 7.f});
        TestDrive test(std::move(map), {150, 0, onCarriageway ? 1.75f : 7.f}, kEast, 15);
        test.drive(6);
        EXPECT_EQ(onCarriageway, test.car.pos.x > 200);
    }
}

TEST(DriveWorld, TheMapsEdgeIsARailing) {
    TestDrive test(hillside(0), {500, 0, 0}, kEast - 0.5f, 20);
    test.drive(5, kThrottle);
    const Terrain& terrain = test.stage.map.terrain;
    EXPECT_LE(test.car.pos.x, terrain.originX + (terrain.resX - 1) * terrain.cell);
    EXPECT_LT(test.car.pos.z, -50);  // slid along
}

TEST(DriveWorld, WhoReversesToTheMapsEdgeGetsAway) {
    for (const float height : {0.f, 30.f})
        for (int turn = 0; turn < 16; ++turn) {
            const float heading = turn * kEast / 4;
            const glm::vec3 back(-std::sin(heading), 0, std::cos(heading));
            Network map;
            raiseGround(map.terrain, height);
            TestDrive test(std::move(map), 495 / std::max(std::abs(back.x), std::abs(back.z)) * back, heading);
            test.drive(10, {.brake = true});
            const glm::vec3 edge = test.car.pos;
            test.drive(6, kThrottle);
            EXPECT_GT(glm::distance(edge, test.car.pos), 20) << height << " m, heading " << heading;
        }
}

// Off a steep bank it falls in. The bed is uneven, so the way out goes down now and then.
TEST(DriveWorld, ACarGetsOutOfALakeAgain) {
    Network lake;
    setGround(lake.terrain,
              [](float x, float) { return x > 40 ? 2.f : -3 + std::sin(x / 4) + (x < -20 ? -0.2f * (x + 20) : 0); });
    float* water = lake.terrain.mutableWater();
    std::fill(water, water + size_t(lake.terrain.resX) * lake.terrain.resZ, 0.f);
    for (const bool backwards : {false, true}) {
        TestDrive test(lake, {50, 2, 0}, kWest, 10);
        test.drive(5);
        ASSERT_LT(test.car.pos.y, -1) << "it is in";
        if (backwards) test.car.parkFresh(test.world, test.car.pos, kEast);
        test.drive(25, {.throttle = !backwards, .brake = backwards});
        EXPECT_GT(test.car.pos.y, 0);
    }
}

// The bank pulls it towards the water with every step.
TEST(DriveWorld, ACarAtTheShoreDrivesOnAlongIt) {
    for (const float turned : {0.f, 0.4f, 0.8f}) {  // rad, of the shore
        const glm::vec2 ashore(std::cos(turned), std::sin(turned));
        Network lake;
        setGround(lake.terrain, [&](float x, float z) { return 0.3f * glm::dot(glm::vec2(x, z), ashore); });
        float* water = lake.terrain.mutableWater();
        std::fill(water, water + size_t(lake.terrain.resX) * lake.terrain.resZ, 0.f);
        for (const bool backwards : {false, true}) {
            TestDrive test(lake, 5.f * glm::vec3(ashore.x, 0, ashore.y), kWest + turned);
            test.drive(5, kThrottle);  // into the water
            const glm::vec3 before = test.car.pos;
            EXPECT_NEAR(-1, glm::dot(glm::vec2(before.x, before.z), ashore), 0.2f);
            test.car.parkFresh(test.world, before, kNorth + turned);
            test.drive(5, {.throttle = !backwards, .brake = backwards});
            EXPECT_GT(glm::distance(before, test.car.pos), 10) << turned;
            EXPECT_GT(glm::dot(glm::vec2(test.car.pos.x, test.car.pos.z), ashore), -1.1f);
        }
    }
}

TEST(DriveWorld, DeepWaterStopsACarButNotInATunnel) {
    Network map = tunnelMap();
    float* water = map.terrain.mutableWater();
    std::fill(water, water + size_t(map.terrain.resX) * map.terrain.resZ, 31.f);
    TestDrive inside(map, {150, 0, 2}, kEast, 10);
    inside.drive(5, kThrottle);
    EXPECT_NEAR(kRideHeight, inside.car.pos.y, 0.3f);
    EXPECT_GT(inside.car.pos.x, 200);

    Network lake = hillside(0.1f);
    float* level = lake.terrain.mutableWater();
    std::fill(level, level + size_t(lake.terrain.resX) * lake.terrain.resZ, 0.f);
    TestDrive ashore(std::move(lake), {50, 0, 0}, kWest, 10);
    ashore.drive(20, kThrottle);
    EXPECT_GT(ashore.car.pos.x, -12);
}
