#include "formats/imported_country.h"

#include <gtest/gtest.h>

TEST(ImportedCountry, KnowsWhereTrafficKeepsToTheLeft) {
    const struct {
        const char* name;
        double lat, lon;
        bool left;
    } cases[] = {
        {"Dover", 51.13, 1.31, true},        {"Calais", 50.95, 1.85, false},
        {"Valletta", 35.90, 14.51, true},    {"Catania", 37.50, 15.09, false},
        {"Tokyo", 35.68, 139.77, true},      {"Busan", 35.10, 129.03, false},
        {"Delhi", 28.61, 77.21, true},       {"Kolkata", 22.57, 88.36, true},
        {"Hong Kong", 22.28, 114.16, true},  {"Shenzhen", 22.54, 114.06, false},
        {"Bangkok", 13.75, 100.5, true},     {"Phuket", 7.88, 98.39, true},
        {"Chiang Mai", 18.79, 98.98, true},  {"Vientiane", 17.97, 102.61, false},
        {"Sydney", -33.87, 151.21, true},    {"Pago Pago", -14.28, -170.7, false},
        {"Lusaka", -15.42, 28.28, true},     {"Lubumbashi", -11.66, 27.48, false},
        {"Oshakati", -17.78, 15.70, true},   {"Ondjiva", -17.07, 15.73, false},
        {"Nassau", 25.06, -77.34, true},     {"Miami", 25.76, -80.19, false},
        {"Grand Turk", 21.47, -71.14, true}, {"Puerto Plata", 19.8, -70.69, false},
        {"The Valley", 18.22, -63.05, true}, {"Marigot", 18.07, -63.08, false},
        {"Castries", 14.01, -60.99, true},   {"Fort-de-France", 14.60, -61.07, false},
        {"Stanley", -51.69, -57.86, true},   {"Ushuaia", -54.8, -68.3, false},
    };
    for (const auto& c : cases) EXPECT_EQ(c.left, keepsLeftAt(c.lat, c.lon)) << c.name;
}
