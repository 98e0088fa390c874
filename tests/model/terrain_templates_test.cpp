#include "model/terrain_templates.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "model/terrain_noise.h"

namespace {

Terrain grid() {
    Terrain terrain;
    terrain.originX = terrain.originZ = -400;
    terrain.cell = 4;
    terrain.setSize(800, 600);
    return terrain;
}

Terrain make(MapTemplate value, uint32_t seed) {
    Terrain terrain = grid();
    applyTemplate(terrain, value, seed);
    return terrain;
}

float wetShare(const Terrain& terrain) {
    if (!terrain.water) return 0;
    const auto wet = std::count_if(terrain.water->begin(), terrain.water->end(), [](float level) { return !std::isnan(level); });
    return float(wet) / terrain.water->size();
}

TEST(TerrainTemplates, EachLooksLikeItsName) {
    const struct {
        MapTemplate value;
        float low, high, leastRelief, minWet, maxWet;
    } cases[] = {
        {MapTemplate::Flat, 0, 0, 0, 0, 0},
        {MapTemplate::Water, -18, -2, 1, 1, 1},
        {MapTemplate::Plains, -0.5f, 5.5f, 0.5f, 0, 0},
        {MapTemplate::Hills, 0, 42, 5, 0, 0},
        {MapTemplate::Mountains, 0, 170, 25, 0, 0},
        {MapTemplate::Islands, -22, 36, 5, 0.05f, 1},
        {MapTemplate::Lakes, 0, 23, 3, 0.1f, 0.35f},
        {MapTemplate::RiverValley, -4, 23, 3, 0.01f, 0.15f},
    };
    for (const auto& c : cases)
        for (const uint32_t seed : {1u, 42u, 4000000000u}) {
            const Terrain terrain = make(c.value, seed);
            const std::vector<float> heights = terrain.heights ? *terrain.heights : std::vector<float>{0};
            const auto [low, high] = std::minmax_element(heights.begin(), heights.end());
            EXPECT_GE(*low, c.low) << mapTemplateName(c.value) << " " << seed;
            EXPECT_LE(*high, c.high) << mapTemplateName(c.value) << " " << seed;
            EXPECT_GE(*high - *low, c.leastRelief) << mapTemplateName(c.value) << " " << seed;
            EXPECT_GE(wetShare(terrain), c.minWet) << mapTemplateName(c.value) << " " << seed;
            EXPECT_LE(wetShare(terrain), c.maxWet) << mapTemplateName(c.value) << " " << seed;
        }
}

TEST(TerrainTemplates, ASeedAlwaysGivesTheSameLand) {
    for (int i = 1; i < kMapTemplateCount; ++i) {
        const auto value = MapTemplate(i);
        const Terrain first = make(value, 7);
        EXPECT_EQ(*first.heights, *make(value, 7).heights) << mapTemplateName(value);
        EXPECT_NE(*first.heights, *make(value, 8).heights) << mapTemplateName(value);
    }
}

TEST(TerrainTemplates, AnotherTemplateLeavesSnapshotsAlone) {
    Terrain terrain = make(MapTemplate::Lakes, 3);
    const Terrain snapshot = terrain;
    const std::vector<float> before = *snapshot.heights;
    applyTemplate(terrain, MapTemplate::Flat, 3);
    EXPECT_FALSE(terrain.heights || terrain.water);
    EXPECT_EQ(*snapshot.heights, before);
}

TEST(TerrainTemplates, NamesAreClamped) {
    EXPECT_STREQ(mapTemplateName(MapTemplate(-1)), "Flat");
    EXPECT_STREQ(mapTemplateName(MapTemplate(1000)), "River valley");
}

TEST(TerrainNoise, IsSmoothAndZeroAtLatticePoints) {
    for (const uint32_t seed : {0u, 9u, 0xffffffffu}) {
        EXPECT_EQ(gradientNoise(-3, 17, seed), 0);
        EXPECT_NEAR(gradientNoise(-3.0001f, 16.9999f, seed), 0, 0.001f) << "the cells left of 0 must join";
        EXPECT_EQ(fbm(0.3f, -0.25f, seed, 1), gradientNoise(0.3f, -0.25f, seed));
    }
}

}  // namespace
