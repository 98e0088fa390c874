#include "model/sign_catalogue.h"

#include <gtest/gtest.h>

namespace {

TEST(SignCatalogue, KnowsSignsByTheirExactId) {
    for (int kind = 0; kind < int(signCatalogue().size()); ++kind) EXPECT_EQ(signIndex(signCatalogue()[kind].id), kind);
    EXPECT_EQ(signIndex("Stop"), -1);
    EXPECT_EQ(signIndex(""), -1);
}

TEST(SignCatalogue, SpeedsWithoutAFaceShowTheNearest) {
    const struct {
        const char* id;
        float value, shown;
    } cases[] = {
        {"speed_limit", 52, 50},     {"speed_limit", 58, 60}, {"speed_limit", 46, 45},  {"speed_limit", 500, 130},
        {"end_speed_limit", 46, 50}, {"stop", 50, 0},         {"traffic_light", 30, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(signAtlasRect(signIndex(c.id), c.value), signAtlasRect(signIndex(c.id), c.shown)) << c.id << " " << c.value;
    EXPECT_EQ(signAtlasRect(-1, 50), signAtlasRect(0, 0));
    EXPECT_EQ(signAtlasRect(int(signCatalogue().size()), 0), signAtlasRect(0, 0));
}

TEST(SignCatalogue, OffersTheLimitsOfACountry) {
    const int limit = signIndex("speed_limit");
    EXPECT_EQ(offeredSpeeds(limit, false), offeredSpeeds(signIndex("end_speed_limit"), false));
    EXPECT_EQ(offeredSpeeds(limit, true).size(), 16u);  // 5 to 80 mph
    EXPECT_EQ(nearestOffered(limit, true, 31.1f), 30);
    EXPECT_EQ(nearestOffered(limit, false, 48.3f), 50);
    EXPECT_TRUE(offeredSpeeds(signIndex("stop"), true).empty());
}

}  // namespace
