#include "model/sign_catalogue.h"

#include <gtest/gtest.h>

namespace {

TEST(SignCatalogue, KnowsSignsByTheirExactId) {
    EXPECT_EQ(signIndex("stop"), 0);
    EXPECT_EQ(signIndex("traffic_light"), 26);
    EXPECT_EQ(signIndex("Stop"), -1);
    EXPECT_EQ(signIndex(""), -1);
}

TEST(SignCatalogue, EveryFaceHasItsCell) {
    const struct {
        const char* id;
        float value;
        int cell;
    } cases[] = {
        {"stop", 50, 0},         {"traffic_light", 0, 26}, {"speed_limit", 50, 31},     {"speed_limit", 52, 31},
        {"speed_limit", 58, 32}, {"speed_limit", 45, 57},  {"speed_limit", 75, 60},     {"end_speed_limit", 45, 43},
        {"speed_limit", 5, 53},  {"speed_limit", 500, 39}, {"end_speed_limit", 50, 44}, {"unknown", 50, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(signAtlasRect(signIndex(c.id), c.value), glm::vec4(c.cell % 8, c.cell / 8, 1, 1) / 8.f)
            << c.id << " " << c.value;
    EXPECT_EQ(signAtlasRect(27, 0), signAtlasRect(0, 0));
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
