#include "geometry/fill_heights.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

// A slope with a band and a wide hole of which nothing is known, and whose heights there are nonsense.
TEST(FillHeights, GapsContinueTheLandAround) {
    constexpr int kColumns = 61, kRows = 47;
    PartialHeights land(kColumns, kRows);
    const auto slope = [](int x, int z) { return 0.5f * float(x) - 0.25f * float(z); };
    for (int z = 0; z < kRows; ++z)
        for (int x = 0; x < kColumns; ++x) {
            const bool gap = std::abs(x - z) < 4 || std::hypot(x - 42, z - 15) < 11;
            land.known[land.at(x, z)] = !gap;
            land.heights[land.at(x, z)] = gap ? INFINITY : slope(x, z);
        }
    fillGaps(land);
    for (int z = 2; z + 2 < kRows; ++z)
        for (int x = 2; x + 2 < kColumns; ++x)
            ASSERT_NEAR(slope(x, z), land.heights[land.at(x, z)], land.known[land.at(x, z)] ? 0 : 1) << x << ", " << z;
}

}  // namespace
