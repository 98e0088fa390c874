#include "model/terrain_sculpt.h"

#include <gtest/gtest.h>

#include <cmath>
#include <glm/vec4.hpp>

namespace {

// 101 x 101 samples, 2 m apart, from 0 to 200 m.
Terrain square(float height = 0) {
    Terrain terrain;
    terrain.originX = terrain.originZ = 0;
    terrain.setSize(200, 200);
    std::fill_n(terrain.mutableData(), 101 * 101, height);
    terrain.updateBounds();
    return terrain;
}

Profile laneOf(float width) {
    Profile profile;
    profile.lanes = {{.width = width}};
    profile.fixup();
    return profile;
}

void expectRegion(const TerrainRegion& region, float minX, float minZ, float maxX, float maxZ) {
    EXPECT_TRUE(region.changed);
    EXPECT_EQ(glm::vec4(region.minX, region.minZ, region.maxX, region.maxZ), glm::vec4(minX, minZ, maxX, maxZ));
}

TEST(TerrainSculpt, TheBrushFadesTowardsItsRim) {
    Terrain terrain = square();
    expectRegion(sculptBrush(terrain, {100, 100}, 20, SculptMode::Raise, 1, 0), 80, 80, 120, 120);
    EXPECT_FLOAT_EQ(terrain.heightAt(100, 100), 1);
    EXPECT_FLOAT_EQ(terrain.heightAt(110, 100), 0.5625f);
    EXPECT_EQ(terrain.heightAt(120, 100), 0);
    EXPECT_EQ(terrain.maxH, 1);

    sculptBrush(terrain, {100, 100}, 20, SculptMode::Flatten, 3, -5);
    EXPECT_FLOAT_EQ(terrain.heightAt(108, 100), -5);  // a weight of a third suffices
    EXPECT_FLOAT_EQ(terrain.minH, -5);
}

TEST(TerrainSculpt, ATinyBrushStillMovesOneSample) {
    Terrain terrain = square();
    expectRegion(sculptBrush(terrain, {50, 50}, 0.5f, SculptMode::Lower, 2, 0), 48, 48, 52, 52);
    EXPECT_EQ(terrain.heightAt(50, 50), -2);
}

TEST(TerrainSculpt, SmoothingReadsTheGroundFromBefore) {
    Terrain terrain = square();
    terrain.mutableData()[0] = 8;
    terrain.mutableData()[50 * 101 + 50] = 4;
    sculptBrush(terrain, {0, 0}, 1000, SculptMode::Smooth, 100, 0);
    EXPECT_EQ(terrain.heightAt(100, 100), 0);
    EXPECT_EQ(terrain.heightAt(102, 100), 1);
    EXPECT_EQ(terrain.heightAt(104, 100), 0) << "an already smoothed sample spread further";
    EXPECT_EQ(terrain.heightAt(0, 0), 4);  // at a corner two of the four neighbours are the sample itself
}

TEST(TerrainSculpt, AnAreaEndsAtItsOutlineOrFallsOff) {
    const std::vector<glm::vec2> area{{60, 60}, {100, 60}, {100, 100}, {60, 100}};
    const struct { float falloff, at100, at104, at105; } cases[] = {{0, 1, 0, 0}, {8, 1, 0.5f, 0.329f}};
    for (const auto& c : cases) {
        Terrain terrain = square();
        sculptArea(terrain, area, c.falloff, SculptMode::Raise, 1, 0);
        EXPECT_FLOAT_EQ(terrain.heightAt(100, 80), c.at100);
        EXPECT_FLOAT_EQ(terrain.heightAt(104, 80), c.at104);
        EXPECT_NEAR(terrain.heightAt(105, 80), c.at105, 0.01f);
    }
    Terrain terrain = square();
    EXPECT_FALSE(sculptArea(terrain, {{0, 0}, {9, 9}}, 5, SculptMode::Raise, 1, 0).changed);
    EXPECT_FALSE(sculptArea(terrain, {{500, 0}, {600, 0}, {600, 99}}, 5, SculptMode::Raise, 1, 0).changed);
}

TEST(TerrainSculpt, RoadWeightsFollowTheNearestPieceOfABend) {
    const Curve road = buildCurve({{40, 5, 40}, {100, 9, 60}, {90, 3, 120}, {30, 7, 90}}, nullptr, nullptr);
    Terrain terrain = square();
    sculptRoad(terrain, road, laneOf(8), 0, 25, 1);
    for (int z = 0; z <= 200; z += 2)
        for (int x = 0; x <= 200; x += 2) {
            float distance;
            road.closest({x, 0, z}, &distance);
            const float u = std::clamp(1 - (distance - 4) / 25, 0.f, 1.f);
            ASSERT_NEAR(terrain.heightAt(x, z), u * u * (3 - 2 * u), 0.005f) << x << ", " << z;
        }
}

TEST(TerrainSculpt, PolygonDistanceIsSigned) {
    const std::vector<glm::vec2> square{{0, 0}, {10, 0}, {10, 10}, {0, 10}};
    const struct {
        glm::vec2 p;
        float distance;
    } cases[] = {{{5, 5}, -5}, {{10, 4}, 0}, {{13, 14}, 5}, {{5, -2}, 2}};
    for (const auto& c : cases) EXPECT_FLOAT_EQ(polygonDistance(square, c.p), c.distance) << c.p.x << ", " << c.p.y;
    EXPECT_EQ(polygonDistance({{0, 0}, {1, 1}}, {0, 0}), 1e30f);
}

}  // namespace
