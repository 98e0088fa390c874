// Right clicks on the map and the menus that they open.

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "editor/context_menus.h"
#include "editor/junction_control.h"
#include "editor/tools/select_tool.h"
#include "support/map_clicks.h"
#include "support/maps.h"
#include "support/press_widget.h"

namespace {

struct ContextMenus : testing::Test {
    void choose(const glm::vec3& place, const char* item) {
        clicks.click(place, {}, GLFW_MOUSE_BUTTON_RIGHT);
        clicks.frame();
        pressWidget("##Popup_", {item, ""});
        for (int i = 0; i < 3; ++i) clicks.frame();
    }

    MapClicks clicks{crossingMap(), [](Editor& editor) {
                         selectToolInput(editor);
                         contextMenus(editor);
                     }};
    Editor& editor = clicks.editor;
    Network& map = editor.network;
};

}  // namespace

TEST_F(ContextMenus, RoadsAreSplitAndJoinedAgain) {
    choose({-50, 0, 0}, "Split here");
    EXPECT_EQ(5u, map.roads.size());
    ASSERT_EQ(SelKind::Node, editor.sel.kind);
    EXPECT_NEAR(-50, map.node(editor.sel.id)->pos.x, 0.5f);
    choose({-50, 0, 0}, "Dissolve (join roads)");
    EXPECT_EQ(4u, map.roads.size());
    EXPECT_EQ(2u, editor.undoStack.size());
}

TEST_F(ContextMenus, DissolveTellsWhoseLanesTheJoinedRoadGets) {
    const Profile narrow = lanesProfile({-1, 1}), wide = lanesProfile({-1, -1, 1, 1});
    for (const bool turned : {false, true})
        for (const auto& [west, east] : {std::pair(narrow, wide), {wide, narrow}}) {
            map = joinedRoads(west, east, turned);
            const uint32_t joint = map.nodes[0].id;
            const std::string tip = dissolveTip(map, joint);
            std::vector<Road> named = map.roads;
            std::erase_if(named, [&](const Road& road) { return !tip.ends_with("#" + std::to_string(road.id) + "."); });
            ASSERT_EQ(1u, named.size()) << tip;
            ASSERT_TRUE(map.dissolveNode(joint));
            EXPECT_EQ(named[0].profile.lanes.size(), map.roads[0].profile.lanes.size()) << tip;
        }
}

TEST_F(ContextMenus, SeveralPointsHaveAMenuOfTheirOwn) {
    clicks.click({-100, 0, 0});
    clicks.click({100, 0, 0}, {GLFW_KEY_LEFT_CONTROL});
    choose({100, 0, 0}, "Raise 0.50 m");
    EXPECT_EQ(0.5f, map.nodes[1].pos.y);
    EXPECT_EQ(0.5f, map.nodes[3].pos.y);
    EXPECT_EQ(0, map.nodes[0].pos.y);
}

TEST_F(ContextMenus, TheProfileOfARoadIsTakenOver) {
    map.roads[0].profile.name = "Lane";
    choose({-50, 0, 0}, "Use as draw profile");
    EXPECT_TRUE(editor.undoStack.empty());
    choose({50, 0, 0}, "Apply draw profile");
    EXPECT_EQ("Lane", map.roads[2].profile.name);
}
