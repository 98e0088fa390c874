#include "scenario/plan_box.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(PlanBox, GapsAreMeasuredBetweenSides) {
    const glm::vec3 east(1, 0, 0), diagonal(std::sqrt(0.5f), 0, std::sqrt(0.5f));
    const PlanBox car = boxAt({0, 0, 0}, east, 2, 1);
    const struct {
        glm::vec3 pos, dir;
        float gap;
    } cases[] = {
        {{0, 9, 3}, east, 1},                            // side by side; heights play no part
        {{4, 0, 0}, east, 0},                            // bumper on bumper
        {{0, 0, 0}, diagonal, 0},                        // one through the other, no corner inside
        {{7, 0, 5}, east, std::sqrt(9.f + 9.f)},         // corner to corner
        {{10, 0, 0}, {0, 0, 0}, 7},                      // without a heading it stands across
        {{2 + std::sqrt(4.5f) + 1, 0, 0}, diagonal, 1},  // a corner points at the front
    };
    for (const auto& c : cases) {
        const PlanBox other = boxAt(c.pos, c.dir, 2, 1);
        EXPECT_NEAR(c.gap, boxGap(car, other), 1e-4f) << c.pos.x;
        EXPECT_NEAR(c.gap, boxGap(other, car), 1e-4f) << c.pos.x;
        EXPECT_EQ(c.gap == 0, overlap(car, other)) << c.pos.x;
    }
}
