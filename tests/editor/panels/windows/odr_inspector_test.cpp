#include "editor/panels/windows/odr_inspector.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "support/editor_screen.h"
#include "support/maps.h"
#include "support/press_widget.h"

namespace {

// The screen with the inspector open and the map exported.
struct Inspected : EditorScreen {
    explicit Inspected(Network map = crossingMap()) : EditorScreen(std::move(map)) {
        editor.odrWindow->open = true;
        frame();
    }
    OdrInspector& inspector() { return *editor.work->odrInspector; }
    void press(std::initializer_list<std::variant<const char*, int>> path, const char* window) {
        pressWidget(window, path);
        for (int i = 0; i < 3; ++i) frame();
    }
};

}  // namespace

TEST(OdrInspector, OrdersIdsByTheirNumbers) {
    std::vector<std::string> ids = {"10", "2", "-1", "x"};
    std::sort(ids.begin(), ids.end(), numericLess);
    EXPECT_EQ((std::vector<std::string>{"-1", "x", "2", "10"}), ids);
}

TEST(OdrInspector, FollowsTheSelectionUntilARowIsPicked) {
    Inspected screen;
    ASSERT_TRUE(screen.inspector().parsed);
    EXPECT_EQ(4, screen.inspector().stats.roads);

    const uint32_t road = screen.editor.network.roads[2].id, node = screen.editor.network.nodes[0].id;
    screen.editor.sel = {SelKind::Road, road};
    screen.frame();
    EXPECT_EQ("road " + std::to_string(road), screen.inspector().parsed->road(screen.inspector().pickedRoad)->name);
    screen.editor.sel = {SelKind::Node, node};
    screen.frame();
    EXPECT_TRUE(screen.inspector().pickedRoad.empty());
    EXPECT_EQ("junction " + std::to_string(node),
              screen.inspector().parsed->junctions.at(screen.inspector().pickedJunction).name);

    screen.press({"roads", "1", "##row"}, "##list");
    EXPECT_EQ("1", screen.inspector().pickedRoad);
    EXPECT_FALSE(screen.inspector().follow);
    screen.press({"Select it on the map"}, "##detail");
    EXPECT_EQ(SelKind::Road, screen.editor.sel.kind);
}

TEST(OdrInspector, ShowsTheJunctionOfEveryKindOfNode) {
    const std::pair<Network, std::string> cases[] = {{roundaboutMap(), "roundabout "}, {splitMap(), "lane split "}};
    for (const auto& [map, kind] : cases) {
        Inspected screen(map);
        const uint32_t node = map.nodes[0].id;
        screen.editor.sel = {SelKind::Node, node};
        screen.frame();
        const auto& junctions = screen.inspector().parsed->junctions;
        const auto picked = junctions.find(screen.inspector().pickedJunction);
        ASSERT_NE(picked, junctions.end()) << kind;
        EXPECT_EQ(kind + std::to_string(node), picked->second.name);
    }
}

TEST(OdrInspector, ALinkToAJunctionShowsIt) {
    Inspected screen;
    const auto& roads = screen.inspector().parsed->roads;
    const auto linked = std::find_if(roads.begin(), roads.end(), [](const auto& road) {
        return road.second.junction.empty() && road.second.succ.type == "junction";
    });
    ASSERT_NE(roads.end(), linked);
    const std::string junction = linked->second.succ.id;
    screen.inspector().pickRoadByHand(linked->first);
    screen.frame();
    const std::string button = "junction " + junction + "##Successor  ";
    screen.press({button.c_str()}, "##detail");
    EXPECT_EQ(junction, screen.inspector().pickedJunction);
    EXPECT_EQ("", screen.inspector().pickedRoad);
}

TEST(OdrInspector, ExportsAnewWhenTheMapChangedAndTheMouseRests) {
    Inspected screen;
    const auto roads = [&] { return screen.inspector().stats.roads; };
    const auto wait = [&](int frames) {
        for (int i = 0; i < frames; ++i) screen.frame();
    };
    screen.editor.pushUndo();
    screen.editor.network.removeRoad(screen.editor.network.roads[0].id, true);
    screen.editor.geoCache.allDirty = true;
    input::button(0, true);
    wait(90);
    EXPECT_EQ(4, roads()) << "not in the middle of a drag";
    input::button(0, false);
    wait(90);
    EXPECT_EQ(3, roads());
}
