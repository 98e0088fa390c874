// Symbols, painted areas and islands belong to the lanes that they lie on.
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "model/country.h"
#include "model/plane.h"
#include "support/maps.h"
#include "topology/lane_operations.h"

namespace {

using LaneEdit = std::function<void(Profile&)>;

// A road of 400 m. An island reaches over the given part of its width, from 100 to 120 m.
struct Street {
    Network map;
    uint32_t road;

    explicit Street(const Profile& profile) : road(map.addRoad(map.addNode({0, 0, 0}), map.addNode({400, 0, 0}), profile)) {}

    const Profile& lanes() const { return map.road(road)->profile; }
    void addIsland(float left, float right, float from = 100, float to = 120) {
        map.areas.push_back({.id = map.nextId++,
                             .road = road,
                             .kind = Area::Kind::Island,
                             .pts = {{from, left}, {to, left}, {to, right}, {from, right}}});
    }
    void addArrow(int lane, float s = 110) {
        map.decals.push_back({.id = map.nextId++, .road = road, .s = s, .t = lanes().laneMiddle(lane, s)});
    }
};

// Whether all of an area lies between two places across the road, and reaches to them.
void expectFills(const Area& area, float left, float right, const std::string& what) {
    const Extent extent = extentOf(area.pts);
    EXPECT_NEAR(left, extent.min.y, 0.01f) << what;
    EXPECT_NEAR(right, extent.max.y, 0.01f) << what;
}

const LaneEdit kAddRight = [](Profile& lanes) { insertLikeLane(lanes, 3, 1, Lane(lanes.lanes[3])); };

TEST(PaintOnLanes, AnIslandStaysOnItsLaneWhereverThatGoes) {
    const struct {
        const char* what;
        LaneEdit edit;
        int lane;  // where the turning lane is now
    } cases[] = {
        {"the lane on its right is deleted", [](Profile& lanes) { lanes.removeLane(3); }, 2},
        {"the lane on its left is deleted", [](Profile& lanes) { lanes.removeLane(1); }, 1},
        {"a lane more on the right", kAddRight, 2},
        {"a wider lane", [](Profile& lanes) { lanes.setLaneWidth(2, 5); }, 2},
        {"a wider sidewalk", [](Profile& lanes) { lanes.setLaneWidth(0, 6); }, 2},
        {"changed places with the next", [](Profile& lanes) { lanes.swapLanes(2); }, 3},
        {"shifted off the road's line", [](Profile& lanes) { lanes.offset = -4; }, 2},
    };
    for (const auto& c : cases) {
        Street street(builtinProfile("3-lane with centre turn"));
        street.addIsland(-1.8f, 1.8f);
        street.map.editLanes(street.road, c.edit);
        ASSERT_EQ(1u, street.map.areas.size()) << c.what;
        EXPECT_EQ(4u, street.map.areas[0].pts.size()) << c.what;
        expectFills(street.map.areas[0], street.lanes().edge(c.lane, 110), street.lanes().edge(c.lane + 1, 110), c.what);
    }
}

TEST(PaintOnLanes, GoesWithItsLane) {
    for (int lane = 1; lane <= 3; ++lane) {
        Street street(builtinProfile("3-lane with centre turn"));
        for (int i = 1; i <= 3; ++i) {
            street.addArrow(i);
            street.addIsland(street.lanes().edge(i, 0) - 0.3f, street.lanes().edge(i + 1, 0) + 0.2f);  // as drawn by hand
        }
        street.map.editLanes(street.road, [&](Profile& lanes) { deleteLane(lanes, lane, countryProfile("")); });
        ASSERT_EQ(2u, street.map.decals.size()) << lane;
        ASSERT_EQ(2u, street.map.areas.size()) << lane;
        for (int i = 0; i < 2; ++i) {
            EXPECT_NEAR(street.lanes().laneMiddle(i + 1, 0), street.map.decals[i].t, 0.01f) << lane;
            expectFills(street.map.areas[i], street.lanes().edge(i + 1, 0) - 0.3f, street.lanes().edge(i + 2, 0) + 0.2f,
                        "beside lane " + std::to_string(lane));
        }
    }
}

TEST(PaintOnLanes, WhatCoversSeveralLanesStaysOnThoseThatAreLeft) {
    for (int lane = 1; lane <= 2; ++lane) {
        Street street(lanesProfile({-1, -1, -1, 1, 1}));
        const float left = street.lanes().edge(1, 0), right = street.lanes().edge(3, 0);
        street.addIsland(left, right);
        street.map.editLanes(street.road, [&](Profile& lanes) { lanes.removeLane(lane); });
        ASSERT_EQ(1u, street.map.areas.size());
        expectFills(street.map.areas[0], street.lanes().edge(1, 0), street.lanes().edge(2, 0), std::to_string(lane));
    }
}

// Not even that of a slim wedge on lanes that bend.
TEST(PaintOnLanes, AnOutlineNeverCrossesItself) {
    const std::pair<LaneOp, std::vector<glm::vec2>> cases[] = {{LaneOp::AddAfter, {{160, -0.8f}, {318, 3.9f}, {293, 3.1f}}},
                                                               {LaneOp::Ends, {{83, 3.6f}, {292, 0.6f}, {220, 1.4f}}}};
    for (const auto& [op, wedge] : cases) {
        Street street(lanesProfile({-1, 1, 1}));
        street.map.areas = {{.id = 1, .road = street.road, .pts = wedge}};
        street.map.editLanes(street.road, [&](Profile& lanes) {
            ASSERT_TRUE(laneOperation(lanes, {.op = op, .lane = 1, .side = 1, .s = 200}, 400));
        });
        const std::vector<glm::vec2>& outline = street.map.areas.at(0).pts;
        const auto edge = [&](size_t i) { return outline[(i + 1) % outline.size()] - outline[i]; };
        for (size_t i = 0; i < outline.size(); ++i)
            for (size_t k = i + 2; k < outline.size() - (i == 0); ++k)
                EXPECT_FALSE(whereSegmentsCross(edge(i), edge(k), outline[k] - outline[i], 0)) << i << ", " << k;
    }
}

// Between the two directions people wait on it, whichever of them gets another lane.
TEST(PaintOnLanes, ARefugeStaysOnTheCentreLine) {
    for (const int side : {-1, 1}) {
        Street street(builtinProfile("2-lane street"));
        street.addIsland(-0.8f, 0.7f);
        const int lane = side > 0 ? 1 : 2;  // the new one lies between the two that there are
        street.map.editLanes(street.road, [&](Profile& lanes) { insertLikeLane(lanes, lane, side, Lane(lanes.lanes[lane])); });
        int centre = 1;
        while (street.lanes().lanes[centre].dir < 0) ++centre;
        const float line = street.lanes().edge(centre, 0);
        expectFills(street.map.areas[0], line - 0.8f, line + 0.7f, side > 0 ? "on the left" : "on the right");
    }
}

// It is bent like the lane below it, and ends with it.
TEST(PaintOnLanes, ALongAreaFollowsALaneChange) {
    for (const LaneOp op : {LaneOp::AddAfter, LaneOp::Ends}) {
        Street street(lanesProfile({-1, 1, 1, 1}));
        const int lane = op == LaneOp::Ends ? 2 : 3;
        street.addIsland(street.lanes().edge(lane, 0), street.lanes().edge(lane + 1, 0), 100, 300);
        street.addArrow(lane, 350);
        street.map.editLanes(street.road, [&](Profile& lanes) {
            ASSERT_TRUE(laneOperation(lanes, {.op = op, .lane = 2, .side = 1, .s = 200}, 400));
        });
        ASSERT_EQ(1u, street.map.areas.size());
        const int now = op == LaneOp::Ends ? 2 : 4;
        for (float s = 101; s < 300; ++s) {
            const float left = street.lanes().edge(now, s), right = street.lanes().edge(now + 1, s);
            EXPECT_FALSE(insideArea(street.map.areas[0], s, left - 0.2f)) << s;
            EXPECT_FALSE(insideArea(street.map.areas[0], s, right + 0.2f)) << s;
            EXPECT_TRUE(right - left < 0.5f || insideArea(street.map.areas[0], s, (left + right) / 2)) << s;
        }
        EXPECT_EQ(op == LaneOp::Ends ? 0u : 1u, street.map.decals.size());
    }
}

}  // namespace
