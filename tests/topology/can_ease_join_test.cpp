#include "topology/can_ease_join.h"

#include <gtest/gtest.h>

#include "support/maps.h"

namespace {

// Lanes with an island wherever the direction is 0, parted by solid lines beside islands only.
Profile withIslands(const std::vector<int>& dirs) {
    Profile profile = lanesProfile(dirs);
    for (int i = 0; i < laneCount(profile); ++i)
        if (dirs[i] == 0) profile.lanes[i].type = LaneType::Median;
    for (size_t i = 1; i < dirs.size(); ++i)
        profile.marks[i] = dirs[i - 1] == dirs[i] ? Marking::DashedWhite : Marking::SolidWhite;
    return profile;
}

}  // namespace

// Where traffic can't follow, the roads stay as they are: everybody gets on, if over a step.
TEST(CanEaseJoin, NoEaseTakesSomebodysWay) {
    const struct {
        const char* what;
        std::vector<int> west, east;
        bool possible;
    } cases[] = {
        {"a street gets wider", {-1, 1}, {-1, -1, 1, 1}, true},
        {"as many lanes as toll booths", {1, 0, 1, 0, 1}, {1, 1, 1}, true},
        {"more booths than lanes, and islands up to the last metre", {1, 0, 1, 0, 1, 0, 1}, {1, 1}, false},
        {"roadworks lead traffic over the median", {-1, -1, 0, 1, 1}, {-1, 1, 0, 1}, false},
    };
    for (const auto& c : cases)
        for (const bool turned : {false, true}) {
            Network map;
            const uint32_t middle = map.addNode({0, 0, 0});
            const uint32_t west = map.addRoad(map.addNode({-150, 0, 0}), middle, withIslands(c.west));
            const uint32_t east = map.addRoad(middle, map.addNode({150, 0, 0}), withIslands(c.east));
            // Its left edge goes straight on, and with it a median.
            map.roads[1].profile.offset = (map.roads[1].profile.width() - map.roads[0].profile.width()) / 2;
            if (turned) map.reverseRoad(east);
            for (const Network& side : {map, mirrored(map)})
                for (const uint32_t road : {west, east})
                    EXPECT_EQ(c.possible, canEaseJoin(side, middle, road))
                        << c.what << ", road " << road << ", turned: " << turned;
        }
}
