#include "geometry/sun.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

TEST(Sun, StandsWhereAnAlmanacPutsIt) {
    const struct {
        double lat, lon;
        int month, day;
        double hour, azimuth, elevation;
    } cases[] = {
        {48.2, 16.37, 6, 21, 12, 182.2, 65.2},  // Vienna, just past solar noon
        {48.2, 16.37, 12, 21, 12, 181.9, 18.4},
        {-33.9, 18.5, 12, 21, 11.731, 0, 79.5},  // the southern sun stands in the north
        {0, 0, 3, 20, 6.12, 90, 0},              // sunrise at the equinox
    };
    for (const auto& c : cases) {
        double azimuth, elevation;
        EXPECT_EQ(solarPosition(c.lat, c.lon, 2024, c.month, c.day, c.hour, azimuth, elevation), azimuth);
        EXPECT_NEAR(std::remainder(azimuth - c.azimuth, 360), 0, 0.5) << c.lat << ", month " << c.month;
        EXPECT_NEAR(elevation, c.elevation, 0.3) << c.lat << ", month " << c.month;
    }
}

TEST(Sun, DaylightRunsFromNightToNoon) {
    const struct {
        double elevation;
        int cloud;
        double lux;
    } cases[] = {
        {-6, 0, 0}, {-3, 0, 200}, {0, 0, 400}, {0.01, 8, 400}, {60, 0, 88000}, {60, -2, 88000}, {60, 8, 22000}, {60, 12, 22000},
    };
    for (const auto& c : cases)
        EXPECT_NEAR(daylightLux(c.elevation, c.cloud), c.lux, 0.01 * c.lux) << c.elevation << " degrees, cloud " << c.cloud;
}

}  // namespace
