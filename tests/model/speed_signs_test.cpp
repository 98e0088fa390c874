#include "model/speed_signs.h"

#include <gtest/gtest.h>

#include "model/sign_catalogue.h"
#include "support/maps.h"

// The signs of a street that becomes part of a 30 zone.
TEST(SpeedSigns, ShowTheLimitAlsoAfterItWasChanged) {
    const struct {
        const char* country;
        float limit, sign, newLimit, newSign;                          // limits in km/h, signs in the country's unit
    } cases[] = {{"", 50, 50, 30, 30},          {"", 50, 70, 30, 70},  // it never showed the lanes' limit
                 {"", 50, 50, 0, 50},           {"", 0, 50, 30, 50},  {"", 15, 20, 30, 30},  // signs go in steps of 10
                 {"GB", 48.28f, 30, 32.19f, 20}};
    for (const auto& c : cases) {
        Network map = crossingMap();
        map.country = c.country;
        Road& road = map.roads[0];
        const auto limit = [&](int dir, float speed) {
            for (Lane& lane : road.profile.lanes)
                if (lane.dir == dir) lane.speed = speed;
        };
        limit(1, c.limit);
        limit(-1, 100);
        for (const int facing : {1, -1})
            map.signs.push_back({map.nextId++, road.id, 20, 5.f * facing, facing, signIndex("speed_limit"), c.sign});
        changeLimits(map, [&] { limit(1, c.newLimit); });
        EXPECT_EQ(c.newSign, map.signs[0].value) << c.limit << " to " << c.newLimit;
        EXPECT_EQ(c.sign, map.signs[1].value) << "read by those who come the other way";
    }
}

// Round numbers in one unit are none in the other.
TEST(SpeedSigns, ShowTheLimitInEveryCountry) {
    const struct {
        float limit, sign, shown;  // km/h, and mph
    } cases[] = {{64.37f, 60, 40}, {15, 20, 10}, {50, 50, 30}, {50, 80, 50}, {0, 60, 35}};
    for (const auto& c : cases) {
        Network map = crossingMap();
        for (Lane& lane : map.roads[0].profile.lanes) lane.speed = c.limit;
        map.signs.push_back({map.nextId++, map.roads[0].id, 20, 5, 1, signIndex("speed_limit"), c.sign});
        map.setCountry("JP");
        EXPECT_EQ(map.signs[0].value, c.sign) << c.limit;
        map.setCountry("US");
        EXPECT_EQ(map.signs[0].value, c.shown) << c.limit;
    }
}

TEST(SpeedSigns, ALimitThatIsDraggedTakesAlongNoSignOnItsWay) {
    Network map = crossingMap();
    const auto limit = [&](float speed) {
        for (Lane& lane : map.roads[0].profile.lanes) lane.speed = speed;
    };
    limit(50);
    for (const float value : {50, 30})
        map.signs.push_back({map.nextId++, map.roads[0].id, 20, 5, 1, signIndex("speed_limit"), value});
    const Network before = map;
    for (const float speed : {40, 30, 20, 0, 20}) {
        changeLimits(
            map, [&] { limit(speed); }, &before);
        EXPECT_EQ(speed > 0 ? speed : 50, map.signs[0].value) << speed;
        EXPECT_EQ(30, map.signs[1].value) << speed;
    }
}
