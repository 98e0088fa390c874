#include "model/terrain.h"

#include <gtest/gtest.h>

#include <cmath>

#include "model/terrain_grid.h"

namespace {

// 101 m along x, 51 m along z, height = x + 10 z in cells.
Terrain slope() {
    Terrain terrain;
    terrain.originX = terrain.originZ = 0;
    terrain.cell = 1;
    terrain.setSize(100, 50);
    float* h = terrain.mutableData();
    for (int j = 0; j < terrain.resZ; ++j)
        for (int i = 0; i < terrain.resX; ++i) h[j * terrain.resX + i] = float(i + 10 * j);
    terrain.updateBounds();
    return terrain;
}

TEST(Terrain, IsFlatWithoutHeights) {
    const Terrain terrain;
    EXPECT_EQ(terrain.heightAt(3, 4), 0);
    EXPECT_EQ(terrain.normalAt(3, 4), glm::vec3(0, 1, 0));
    EXPECT_TRUE(std::isnan(terrain.waterAt(3, 4)));
}

TEST(Terrain, InterpolatesInsideAndIsZeroOutside) {
    const Terrain terrain = slope();
    const struct {
        float x, z, height;
    } cases[] = {
        {0, 0, 0}, {2.5f, 1.25f, 15}, {100, 50, 600}, {100.01f, 50, 0}, {-0.01f, 20, 0}, {50, 51, 0}, {NAN, 3, 0}, {3, NAN, 0},
    };
    for (const auto& c : cases) EXPECT_NEAR(terrain.heightAt(c.x, c.z), c.height, 0.02f) << c.x << ", " << c.z;
    const glm::vec3 normal = terrain.normalAt(50, 20);
    EXPECT_NEAR(normal.x / normal.y, -1, 1e-4f);
    EXPECT_NEAR(normal.z / normal.y, -10, 1e-4f);
}

// An origin of many digits moves the far edge by a rounding error.
TEST(Terrain, TheGroundReachesTheMapsEdge) {
    for (int i = 0; i < 100; ++i) {
        Terrain terrain;
        terrain.originX = terrain.originZ = 496.277f + 0.0137f * float(i);
        terrain.setSize(i % 2 ? 3600 : 20, i % 2 ? 20 : 3600);
        std::fill_n(terrain.mutableData(), size_t(terrain.resX) * terrain.resZ, 7.f);
        const Extent map = extentOf(terrain);
        for (const glm::vec2& corner : {map.min, map.max}) EXPECT_FLOAT_EQ(7, terrain.heightAt(corner.x, corner.y)) << i;
    }
}

TEST(Terrain, OneWetCornerWetsItsCells) {
    Terrain terrain = slope();
    terrain.mutableWater()[3 * terrain.resX + 7] = 4;
    EXPECT_EQ(terrain.waterAt(6.1f, 2.1f), 4);
    EXPECT_EQ(terrain.waterAt(7.9f, 3.9f), 4);
    EXPECT_TRUE(std::isnan(terrain.waterAt(8.1f, 3)));
    EXPECT_TRUE(std::isnan(terrain.waterAt(NAN, 3)));
}

TEST(Terrain, ACopyKeepsItsGroundWhenTheOriginalIsEdited) {
    Terrain terrain = slope();
    const Terrain snapshot = terrain;
    float* own = terrain.mutableData();
    own[5] = 99;
    EXPECT_EQ(snapshot.heightAt(5, 0), 5);
    EXPECT_EQ(terrain.heightAt(5, 0), 99);
    EXPECT_EQ(terrain.mutableData(), own) << "copied again although nobody shares it";
}

TEST(Terrain, ResizingKeepsWhatBothSizesCover) {
    Terrain terrain = slope();
    terrain.mutableWater()[50 * terrain.resX + 100] = 700;
    for (int i = 0; i < 5; ++i) terrain.setSize(200, 100);
    EXPECT_EQ(terrain.resX, 201);
    EXPECT_EQ(terrain.heightAt(100, 50), 600);
    EXPECT_EQ(terrain.heightAt(101, 50), 0);
    EXPECT_EQ(terrain.waterAt(100, 50), 700);
    EXPECT_TRUE(std::isnan(terrain.waterAt(101.5f, 50))) << "resizing must not spread water";

    terrain.setSize(10, -3);
    EXPECT_EQ(terrain.resX, 11);
    EXPECT_EQ(terrain.resZ, 2);
    EXPECT_EQ(terrain.maxH, 20);

    Terrain plain;
    plain.setSize(1001, 0);
    EXPECT_EQ(plain.resX, 502);  // 500.5 cells round up
    EXPECT_EQ(plain.resZ, 2);
    EXPECT_FALSE(plain.heights);
}

TEST(Terrain, BoundsIncludeZeroAndSkipHoles) {
    Terrain terrain;
    terrain.setSize(4, 4);
    float* h = terrain.mutableData();
    std::fill_n(h, 9, 5.f);
    h[3] = NAN;
    h[4] = 20;
    terrain.updateBounds();
    EXPECT_EQ(terrain.minH, 0);
    EXPECT_EQ(terrain.maxH, 20);
}

}  // namespace
