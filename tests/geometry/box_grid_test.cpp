#include "geometry/box_grid.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <glm/geometric.hpp>
#include <random>

namespace {

bool enters(const glm::vec3& origin, const glm::vec3& dir, const glm::vec3& low, const glm::vec3& high) {
    float from = 0, to = 1e30f;
    for (int i = 0; i < 3; ++i) {
        const float a = (low[i] - origin[i]) / dir[i], b = (high[i] - origin[i]) / dir[i];
        from = std::max(from, std::min(a, b));
        to = std::min(to, std::max(a, b));
    }
    return from <= to;
}

}  // namespace

TEST(BoxGrid, FindsWhateverARayEntersAlsoAfterMoves) {
    std::mt19937 random(7);
    const auto number = [&](float low, float high) { return std::uniform_real_distribution<float>(low, high)(random); };
    std::vector<std::pair<glm::vec3, glm::vec3>> boxes(400);
    BoxGrid grid;
    size_t met = 0;
    for (int round = 0; round < 20; ++round) {
        for (uint32_t i = 0; i < boxes.size(); ++i) {
            if (round && i % 3) continue;
            const glm::vec3 low(number(-900, 900), number(0, 20), number(-900, 900));
            boxes[i] = {low, low + glm::vec3(number(0, 300), number(0, 9), number(0, 90))};
            grid.set(i, boxes[i].first, boxes[i].second);
        }
        for (int ray = 0; ray < 100; ++ray) {
            const glm::vec3 origin(number(-2000, 2000), number(-5, 200), number(-2000, 2000));
            const glm::vec3 dir = glm::normalize(glm::vec3(number(-1, 1), number(-0.5f, 0.1f), number(-1, 1)));
            const std::vector<uint32_t> found = grid.along(origin, dir);
            met += found.size();
            for (uint32_t i = 0; i < boxes.size(); ++i)
                ASSERT_TRUE(!enters(origin, dir, boxes[i].first, boxes[i].second) || std::ranges::binary_search(found, i))
                    << round << " " << ray << " " << i;
        }
    }
    EXPECT_LT(met, 20u * 100 * boxes.size() / 5) << "most boxes need no look";
    grid.erase(0);
    grid.erase(0);
}
