// Trees follow the ground under them, and what stands on a road follows the road.

#include <gtest/gtest.h>

#include "geometry/props_on_ground.h"
#include "support/maps.h"

TEST(PropsOnGround, RiseWithWhatTheyStandOn) {
    // A bridge from west to east, 8 m above a street at x = 150 and flat ground.
    Network before = bridgeMap();
    const float deck = before.roadCurve(before.roads[0]).at(150).pos.y;
    const struct {
        const char* what;
        glm::vec3 place;
        float groundRises, all;  // m, when only the ground rises by 5 m, and when the roads rise, too: by 3 m
    } cases[] = {{"a tree in a field", {100, 0, 60}, 5, 5},
                 {"a tree on a mound of its own", {100, 2, 60}, 5, 5},
                 {"a bush under the bridge", {100, 0, 0}, 5, 5},
                 {"a cone on the bridge", {150, deck, 2}, 0, 3},
                 {"a cone on the street below it", {150, 0, 2}, 0, 3},
                 {"a tree beyond the map", {5000, 7, 0}, 0, 0}};
    uint32_t id = 1000;
    for (const auto& c : cases) before.props.push_back({id++, "tree_oak", c.place, 0, 1});
    before.decals.push_back({.id = id, .pos = cases[0].place});

    Network ground = before;
    raiseGround(ground.terrain, 5);
    Network all = ground;
    for (Node& node : all.nodes) node.pos.y += 3;
    for (Road& road : all.roads)
        for (glm::vec3& point : road.ctrl) point.y += 3;
    for (Network* map : {&ground, &all}) {
        EXPECT_TRUE(keepPropsOnGround(*map, before));
        EXPECT_FALSE(keepPropsOnGround(*map, before)) << "it counts from the same ground again";
        EXPECT_EQ(5, map->decals[0].pos.y);
    }
    for (size_t i = 0; i < std::size(cases); ++i) {
        EXPECT_NEAR(cases[i].groundRises, ground.props[i].pos.y - cases[i].place.y, 0.01f) << cases[i].what;
        EXPECT_NEAR(cases[i].all, all.props[i].pos.y - cases[i].place.y, 0.01f) << cases[i].what << ", roads raised";
    }
}
