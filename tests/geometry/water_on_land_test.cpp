#include "geometry/water_on_land.h"

#include <gtest/gtest.h>

#include <cmath>

#include "model/terrain_water.h"
#include "support/maps.h"

namespace {

constexpr float kDepth = 2;  // m

// A pond of 80 m, and the sea along the map's western edge.
Terrain shore() {
    Terrain terrain;
    setGround(terrain, [](float x, float) { return x < -400 ? -10 : 3; });
    waterArea(terrain, {{-40, -40}, {40, -40}, {40, 40}, {-40, 40}}, 3, false, kDepth, 6);
    waterArea(terrain, {{-520, -520}, {-400, -520}, {-400, 520}, {-520, 520}}, 0, false, 0, 0);
    return terrain;
}

}  // namespace

TEST(WaterOnLand, LakesLieOnTheLandThatTakesThePlaceOfTheirs) {
    Terrain terrain = shore();
    // An elevation model knows the surface of a lake, not its bed. It may come twice.
    for (const float height : {300.f, 20.f, 20.f, -20.f}) {
        const Terrain before = terrain;
        setGround(terrain, [&](float x, float z) {
            const float beyond = std::max(std::hypot(x, z) - 70, 0.f);
            return x < -400 ? 0 : height + 0.1f * beyond + 0.1f * std::sin(x + 2 * z);
        });
        takeWaterAlong(terrain, before);
        EXPECT_NEAR(height, terrain.waterAt(0, 0), 0.2f);
        EXPECT_NEAR(kDepth, terrain.waterAt(0, 0) - terrain.heightAt(0, 0), 0.2f) << height;
        EXPECT_FLOAT_EQ(0, terrain.waterAt(-450, 0)) << "the sea " << height;
        EXPECT_NEAR(height, terrain.heightAt(50, 0), 0.2f) << "dry land";
    }
}

TEST(WaterOnLand, LakesThatFitStayAsTheyAre) {
    const Terrain before = shore();
    Terrain land = before;
    setGround(land, [&](float x, float z) { return before.heightAt(x, z) + (std::hypot(x, z) > 80 ? 5 : 0.1f); });
    takeWaterAlong(land, before);
    EXPECT_FLOAT_EQ(3, land.waterAt(0, 0));
    EXPECT_NEAR(kDepth - 0.1f, land.waterAt(0, 0) - land.heightAt(0, 0), 0.01f);
}
