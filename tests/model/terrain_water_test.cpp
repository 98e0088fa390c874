#include "model/terrain_water.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace {

constexpr int kSamples = 51;  // per side, 1 m apart

// A plateau at 10 m with a bowl of 10 m radius in its middle, 8 m deep at the centre.
Terrain bowl() {
    Terrain terrain;
    terrain.originX = terrain.originZ = 0;
    terrain.cell = 1;
    terrain.setSize(kSamples - 1, kSamples - 1);
    float* h = terrain.mutableData();
    for (int j = 0; j < kSamples; ++j)
        for (int i = 0; i < kSamples; ++i) h[j * kSamples + i] = std::min(10.f, 2 + 0.8f * std::hypot(i - 25.f, j - 25.f));
    terrain.updateBounds();
    return terrain;
}

bool isWet(const Terrain& terrain, int column, int row) {
    return terrain.water && !std::isnan((*terrain.water)[row * kSamples + column]);
}

TEST(TerrainWater, ABasinFillsUpToItsRim) {
    Terrain terrain = bowl();
    const float rim = basinRimLevel(terrain, {25, 25});
    EXPECT_NEAR(rim, 10, 1e-4f);
    EXPECT_TRUE(std::isnan(basinRimLevel(terrain, {2, 2})));
    EXPECT_TRUE(std::isnan(basinRimLevel(Terrain(), {0, 0})));

    bool leaks = true;
    const TerrainRegion region = waterFill(terrain, {25, 25}, 6, &leaks);  // covers a radius of 5 m
    EXPECT_FALSE(leaks);
    EXPECT_EQ(region.minX, 19);  // 4 samples out, and 2 more
    EXPECT_EQ(terrain.waterAt(25, 25), 6);
    EXPECT_TRUE(isWet(terrain, 30, 25)) << "the surface must reach the shore";
    EXPECT_FALSE(isWet(terrain, 31, 25));

    waterFill(terrain, {25, 25}, rim + 0.1f, &leaks);
    EXPECT_TRUE(leaks);
    waterClear(terrain);
    EXPECT_TRUE(std::isnan(terrain.waterAt(25, 25)));
}

TEST(TerrainWater, ALowerFillLowersTheWholeLake) {
    Terrain terrain = bowl();
    float* h = terrain.mutableData();
    h[25 * kSamples + 33] = 3;  // a hollow of its own in the slope, where the ground is at 8.4
    waterFill(terrain, {25, 25}, 9.5f);
    waterArea(terrain, {{0, 20}, {12, 20}, {12, 30}, {0, 30}}, 9.8f, false, 0, 0);  // a river flows in from the left
    EXPECT_FALSE(waterFill(terrain, {34, 25}, 6).changed) << "ground above the new level";

    const TerrainRegion region = waterFill(terrain, {25, 25}, 6);
    EXPECT_LE(region.minX, 15);
    EXPECT_GE(region.maxX, 35) << "the shore that fell dry has changed too";
    for (int z = 0; z < kSamples; ++z)
        for (int x = 14; x < kSamples; ++x)
            EXPECT_TRUE(!isWet(terrain, x, z) || (*terrain.water)[z * kSamples + x] == 6) << x << ", " << z;
    EXPECT_TRUE(isWet(terrain, 33, 25));
    EXPECT_FALSE(isWet(terrain, 25, 33));
    EXPECT_FLOAT_EQ((*terrain.water)[25 * kSamples + 5], 9.8f);
}

TEST(TerrainWater, DoesNotFlowThroughDiagonalGaps) {
    Terrain terrain = bowl();
    float* h = terrain.mutableData();
    std::fill_n(h, kSamples * kSamples, 10.f);
    h[20 * kSamples + 20] = h[21 * kSamples + 21] = 0;
    EXPECT_EQ(floodRegion(terrain, {20, 20}, 5), std::vector<int>{20 * kSamples + 20});
}

TEST(TerrainWater, ALevelThatIsNoNumberChangesNothing) {
    const std::vector<glm::vec2> area{{10, 10}, {40, 10}, {25, 40}};
    Terrain terrain = bowl();
    const auto heights = *terrain.heights;
    bool leaks = true;
    EXPECT_FALSE(waterFill(terrain, {25, 25}, NAN, &leaks).changed);
    EXPECT_FALSE(leaks);
    EXPECT_FALSE(waterBrush(terrain, {25, 25}, 5, NAN, false, 1).changed);
    EXPECT_FALSE(waterArea(terrain, area, NAN, false, 1, 2).changed);
    EXPECT_EQ(*terrain.heights, heights);
    EXPECT_FALSE(terrain.water);

    waterFill(terrain, {25, 25}, 6);
    EXPECT_TRUE(waterArea(terrain, area, NAN, true, 0, 0).changed);
    EXPECT_FALSE(isWet(terrain, 25, 25));
}

TEST(TerrainWater, TheBrushDigsItsBedAndStopsBeforeTheMapsEdge) {
    Terrain terrain = bowl();
    waterBrush(terrain, {5, 25}, 10, 9, false, 3);
    EXPECT_FLOAT_EQ(terrain.heightAt(5, 25), 6);
    EXPECT_FLOAT_EQ(terrain.heightAt(11, 25), 6) << "the full bed reaches out to 60 % of the radius";
    EXPECT_NEAR(terrain.heightAt(13, 25), 8, 0.001f) << "the bank";
    EXPECT_TRUE(isWet(terrain, 1, 25));
    EXPECT_FALSE(isWet(terrain, 0, 25));

    const float deep = terrain.heightAt(25, 25);
    waterBrush(terrain, {25, 25}, 3, 9, false, 1);
    EXPECT_EQ(terrain.heightAt(25, 25), deep) << "a bed is never raised";
}

TEST(TerrainWater, APondMeetsItsBank) {
    const std::vector<glm::vec2> pond{{20, 20}, {30, 20}, {30, 30}, {20, 30}};
    Terrain terrain = bowl();
    const TerrainRegion region = waterArea(terrain, pond, 9, false, 0, 0);
    EXPECT_TRUE(isWet(terrain, 31, 25));
    EXPECT_FALSE(isWet(terrain, 32, 25));
    EXPECT_EQ(region.maxX, 32.5f);
    waterArea(terrain, pond, 9, true, 0, 0);
    EXPECT_FALSE(isWet(terrain, 30, 25));
    EXPECT_TRUE(isWet(terrain, 31, 25));

    Terrain level = bowl();
    std::fill_n(level.mutableData(), size_t(level.resX) * level.resZ, 0.f);
    waterArea(level, pond, 0, false, 1, 10);
    EXPECT_TRUE(isWet(level, 38, 25)) << "a bank that was dug is under water to its end";
    EXPECT_FALSE(isWet(level, 42, 25));
}

TEST(TerrainWater, ARiverNeverRunsUphill) {
    Terrain terrain = bowl();
    const float rim = terrain.heightAt(45, 25);
    waterRiver(terrain, {{5, 25}, {25, 25}, {45, 25}}, 4, 1, 0);
    EXPECT_NEAR(terrain.waterAt(5.5f, 25), 9.7f, 0.5f);
    EXPECT_NEAR(terrain.waterAt(44.5f, 25), 1.7f, 1e-4f);
    EXPECT_NEAR(terrain.heightAt(45, 25), 0.7f, 1e-4f);
    EXPECT_EQ(terrain.heightAt(45, 28), rim) << "without banks the ground beside the bed stays";
    EXPECT_TRUE(isWet(terrain, 40, 28));
    EXPECT_FALSE(isWet(terrain, 40, 29));
}

// Across a steep slope, from one edge of the map to the other.
TEST(TerrainWater, ARiverLiesInItsSlope) {
    Terrain terrain = bowl();
    float* h = terrain.mutableData();
    for (int i = 0; i < kSamples * kSamples; ++i) h[i] = 100 + 0.5f * float(i / kSamples) - 0.1f * float(i % kSamples);
    const Terrain before = terrain;
    waterRiver(terrain, {{-10, 25}, {60, 25}}, 8, 1, 3);
    int wet = 0;
    for (int z = 0; z < kSamples; ++z)
        for (int x = 0; x < kSamples; ++x) {
            if (!isWet(terrain, x, z)) continue;
            ++wet;
            EXPECT_LT((*terrain.water)[z * kSamples + x], before.heightAt(float(x), float(z))) << x << ", " << z;
        }
    EXPECT_GT(wet, 8 * kSamples);
}

// Down a mountain side: no dry place lies below the water next to it.
TEST(TerrainWater, ARiverFillsItsBanksOnASteepCourse) {
    Terrain terrain = bowl();
    float* h = terrain.mutableData();
    for (int i = 0; i < kSamples * kSamples; ++i) h[i] = 100 - 0.8f * float(i % kSamples) - 0.3f * float(i / kSamples);
    waterRiver(terrain, {{-10, 10}, {25, 20}, {60, 45}}, 8, 2, 6);
    for (int z = 0; z < kSamples; ++z)
        for (int x = 1; x < kSamples; ++x) {
            if (!isWet(terrain, x - 1, z) || isWet(terrain, x, z)) continue;
            EXPECT_GE(terrain.heightAt(float(x), float(z)), (*terrain.water)[z * kSamples + x - 1]) << x << ", " << z;
        }
}

// Into a lake, out of it again and into another river: nobody's water sinks, and none is left standing between them.
TEST(TerrainWater, RiversMeetOtherWaterAtItsLevel) {
    Terrain terrain = bowl();
    float* h = terrain.mutableData();
    for (int i = 0; i < kSamples * kSamples; ++i) {
        const float x = float(i % kSamples), z = float(i / kSamples);
        h[i] = 20 - 0.05f * x - std::max(0.f, 4 - 0.5f * std::hypot(x - 25, z - 25));
    }
    const float lake = basinRimLevel(terrain, {25, 25}) - 0.1f;
    waterFill(terrain, {25, 25}, lake);
    waterRiver(terrain, {{-10, 25}, {60, 25}}, 4, 1, 2);
    EXPECT_FLOAT_EQ(lake, terrain.waterAt(25, 25));
    for (int x = 1; x < kSamples; ++x) {
        const float before = (*terrain.water)[25 * kSamples + x - 1], here = (*terrain.water)[25 * kSamples + x];
        EXPECT_LE(here, before + 0.001f) << "uphill at " << x;
        EXPECT_GT(here, before - 0.8f) << "a wall of water at " << x;
        EXPECT_LT(terrain.heightAt(float(x), 25), here) << "a sill at " << x;
    }

    const Terrain river = terrain;
    waterRiver(terrain, {{10, -10}, {10, 26}}, 4, 1, 2);
    for (int x = 0; x < kSamples; ++x) EXPECT_FLOAT_EQ(river.waterAt(float(x), 25), terrain.waterAt(float(x), 25)) << x;
    for (int z = 20; z < 25; ++z) EXPECT_NEAR(river.waterAt(10, 25), terrain.waterAt(10, float(z)), 0.3f) << z;
}

}  // namespace
