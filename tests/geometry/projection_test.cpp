#include "geometry/projection.h"

#include <gtest/gtest.h>

namespace {

// Reference values computed with PROJ 9.1.
TEST(Projection, AgreesWithProj) {
    const struct {
        LatLon place;
        Projected got, expected;
    } cases[] = {
        {{48.5, 12}, utmForward({48.5, 12}, 33, false), {278396.702687, 5376222.563150}},
        {{48.2, 16.37}, utmForward({48.2, 16.37}, 33, false), {601799.145791, 5339437.153786}},
        {{-33.9, 18.5}, utmForward({-33.9, 18.5}, 34, true), {268832.299584, 6246117.788051}},
        {{43.735, 7.42}, tmForward({43.735, 7.42}, 43.5, 7.25, 1, 0, 0), {13695.595147, 26123.668666}},
        {{44.9, 8.9}, tmForward({44.9, 8.9}, 43.5, 7.25, 1, 0, 0), {130323.469506, 156887.378294}},
        {{43, 7}, tmForward({43, 7}, 43.5, 7.25, 1, 0, 0), {-20385.246576, -55518.473447}},
        {{43.735, 7.42}, webMercatorForward({43.735, 7.42}), {825990.621686, 5424523.988518}},
        {{-60, -70}, webMercatorForward({-60, -70}), {-7792364.355529, -8399737.889818}},
    };
    for (const auto& c : cases) {
        EXPECT_NEAR(c.got.easting, c.expected.easting, 1e-5) << c.place.lat << ", " << c.place.lon;
        EXPECT_NEAR(c.got.northing, c.expected.northing, 1e-5) << c.place.lat << ", " << c.place.lon;
    }
}

TEST(Projection, InversesLeadBack) {
    for (const LatLon& place : {LatLon{48.2, 16.37}, {-33.9, 12.1}, {0, 15}, {84, 13}, {1e-5, 17}}) {
        const LatLon results[] = {
            utmInverse(utmForward(place, 33, place.lat < 0), 33, place.lat < 0),
            tmInverse(tmForward(place, 40, 14, 0.9999, 7, 9), 40, 14, 0.9999, 7, 9),
            webMercatorInverse(webMercatorForward(place)),
        };
        for (const LatLon& back : results) {
            EXPECT_NEAR(back.lat, place.lat, 1e-9);
            EXPECT_NEAR(back.lon, place.lon, 1e-9);
        }
    }
}

TEST(Projection, UtmZonesHaveTheirExceptions) {
    const struct {
        LatLon place;
        int zone;
    } cases[] = {
        {{48, 12}, 33}, {{0, -180}, 1},  {{0, 180}, 1},  {{0, 179.9}, 60}, {{0, 370}, 32}, {{60, 5}, 32},
        {{64, 5}, 31},  {{78, 8.9}, 31}, {{78, 20}, 33}, {{78, 21}, 35},   {{78, 41}, 37},
    };
    for (const auto& c : cases) EXPECT_EQ(utmZoneOf(c.place), c.zone) << c.place.lat << ", " << c.place.lon;
}

}  // namespace
