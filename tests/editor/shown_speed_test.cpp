#include "editor/shown_speed.h"

#include <gtest/gtest.h>

TEST(ShownSpeed, IsInTheMapsUnit) {
    setShownCountry("US");
    EXPECT_NEAR(msToShown(10), 22.36936f, 1e-4f);
    EXPECT_NEAR(kmhToShown(100), 62.1371f, 1e-4f);
    EXPECT_NEAR(shownToKmh(30), 48.28032f, 1e-4f);
    EXPECT_EQ(speedFmt("%.0f km/h of %.0f km/h"), "%.0f mph of %.0f mph");
    setShownCountry("JP");
    EXPECT_FLOAT_EQ(msToShown(10), 36);
    EXPECT_FLOAT_EQ(kmhToShown(100), 100);
    EXPECT_EQ(speedFmt("%.0f km/h"), "%.0f km/h");
}
