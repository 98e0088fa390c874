#include "geometry/tunnel_cover.h"

#include <gtest/gtest.h>

#include <cmath>

#include "support/geometry_checks.h"
#include "support/maps.h"

// What was left of a hill between two roads stood as a wall of grass over the tunnel.
TEST(TunnelCover, OnlyRidgesAreLevelled) {
    constexpr float kGround = 10, kHill = 15;  // m
    const struct { float halfLength, height; } cases[] = {{2, kGround}, {30, kHill}};
    for (const auto& c : cases) {
        Network map = tunnelMap();
        setGround(map.terrain,
                  [&](float x, float z) { return std::abs(x - 200) < c.halfLength && std::abs(z) < 4 ? kHill : kGround; });
        coverTunnels(map, builtFrom(map));
        EXPECT_NEAR(c.height, map.terrain.heightAt(200, 0), 0.1f) << 2 * c.halfLength << " m along the tunnel";
        EXPECT_NEAR(kGround, map.terrain.heightAt(150, 0), 0.1f);
    }
}
