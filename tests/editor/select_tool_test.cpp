// Selecting and dragging on the map. The crossing's streets run 100 m from the origin to the west, north, east and south.

#include <gtest/gtest.h>

#include <glm/geometric.hpp>

#include "support/map_clicks.h"
#include "support/maps.h"

namespace {

constexpr glm::vec3 kWest{-100, 0, 0}, kNorth{0, 0, -100}, kEast{100, 0, 0}, kSouth{0, 0, 100}, kNowhere{60, 0, 60};

struct SelectTool : testing::Test {
    uint32_t nodeAt(const glm::vec3& place) const {
        for (const Node& node : map.nodes)
            if (glm::distance(node.pos, place) < 1) return node.id;
        return 0;
    }
    Sel point(const glm::vec3& place) const { return {SelKind::Node, nodeAt(place), -1}; }
    size_t steps() const { return editor.undoStack.size(); }

    MapClicks clicks{crossingMap()};
    Editor& editor = clicks.editor;
    Network& map = editor.network;
};

}  // namespace

TEST_F(SelectTool, AClickSelectsAndAClickBesideDeselects) {
    clicks.click({-50, 0, 0});
    EXPECT_EQ((Sel{SelKind::Road, map.roads[0].id, -1}), editor.sel);
    clicks.click(kNorth);
    EXPECT_EQ(point(kNorth), editor.sel);
    clicks.click(kNowhere, {GLFW_KEY_LEFT_SHIFT});
    EXPECT_EQ(point(kNorth), editor.sel);
    clicks.click(kNowhere);
    EXPECT_EQ(Sel{}, editor.sel);
    EXPECT_EQ(0u, steps());
}

TEST_F(SelectTool, ADragIsOneStep) {
    clicks.drag(kWest, {-100, 0, 30});
    EXPECT_NEAR(0, glm::distance(glm::vec3(-100, 0, 30), map.nodes[1].pos), 0.1f);
    EXPECT_EQ(1u, steps());
    editor.undo();
    EXPECT_EQ(kWest, editor.network.nodes[1].pos);
}

TEST_F(SelectTool, ADraggedRoadBends) {
    clicks.drag({-50, 0, 0}, {-50, 0, 20});
    ASSERT_EQ(1u, map.roads[0].ctrl.size());
    EXPECT_NEAR(0, glm::distance(glm::vec3(-50, 0, 20), map.roads[0].ctrl[0]), 0.1f);
    EXPECT_EQ((Sel{SelKind::CurvePoint, map.roads[0].id, 0}), editor.sel);
    EXPECT_EQ(1u, steps());
}
