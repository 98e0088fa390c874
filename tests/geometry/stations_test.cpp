#include "geometry/stations.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(Stations, EndOnDamagedRoads) {
    const float huge = 1e30f;
    EXPECT_EQ(stationsEvery(4, 0, 9), (std::vector<float>{0, 4, 8}));
    EXPECT_TRUE(stationsEvery(4, 0, NAN).empty());
    EXPECT_TRUE(stationsEvery(0, 0, 9).empty());
    EXPECT_EQ(stationsEvery(4, 0, huge).size(), size_t{kMostStations});
    EXPECT_EQ(stationsEvery(1, 3e8f, 3.1e8f).size(), size_t{kMostStations});
}
