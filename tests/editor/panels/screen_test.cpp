// The bars and panels around the map.

#include <gtest/gtest.h>

#include <set>

#include "editor/layout.h"
#include "editor/tool_table.h"
#include "services/app_context.h"
#include "support/editor_screen.h"
#include "support/maps.h"
#include "support/press_widget.h"

TEST(Screen, EveryToolOfTheRailCanBePickedInAnyWindow) {
    for (const ImVec2 size : {ImVec2(1280, 800), ImVec2(900, 600)}) {
        EditorScreen screen(crossingMap(), size);
        std::set<Tool> picked;
        const float top = ImGui::GetFrameHeight() + editorToolbarHeight();
        for (float y = top + 4; y < size.y - editorStatusHeight(); y += 8) {
            screen.editor.mode = EditorMode::View;
            screen.click(editorRailWidth() / 2, y);
            if (screen.editor.mode == EditorMode::Edit) picked.insert(screen.editor.tool);
        }
        EXPECT_EQ(toolTable().size(), picked.size()) << size.y;
    }
}

TEST(Screen, ANarrowWindowShowsThePanelThatWasUsedLast) {
    EditorScreen screen(crossingMap(), {900, 600});
    Editor& editor = screen.editor;
    const auto shown = [&] { return std::pair(editor.sidePanels.leftShown, editor.sidePanels.rightShown); };
    EXPECT_EQ(std::pair(true, false), shown());
    editor.sel = {SelKind::Road, editor.network.roads.front().id};
    screen.frame();
    EXPECT_EQ(std::pair(false, true), shown());
    editor.tool = Tool::Terrain;  // works on the selected road
    screen.frame();
    EXPECT_EQ(std::pair(true, false), shown());
    ImGui::GetIO().DisplaySize.x = 1600;
    screen.frame();
    EXPECT_EQ(std::pair(true, true), shown());
}

// ImGui ends the program when a screen does not close what it opened.
TEST(Screen, EveryToolAndWindowCanBeShown) {
    EditorScreen screen(crossingMap());
    Editor& editor = screen.editor;
    AppContext app;
    editor.app = &app;
    editor.showHelp = editor.showStats = editor.showAccessibility = editor.showValidation = true;
    editor.historyOpen = editor.compareOpen = editor.showGeoWindow = true;
    for (const ToolInfo& info : toolTable()) {
        editor.tool = info.tool;
        for (editor.roadsMode = 0; editor.roadsMode < 3; ++editor.roadsMode) screen.frame();
    }
    for (const EditorMode mode : {EditorMode::View, EditorMode::Project}) {
        editor.mode = mode;
        screen.frame();
    }
    editor.app = nullptr;
}

TEST(Screen, TheTourGoesOnWhenTheRoadIsDrawn) {
    EditorScreen screen(crossingMap());
    Editor& editor = screen.editor;
    editor.startTour();
    screen.frame();
    pressWidget("##tour", {"tournext"});
    screen.frame();
    screen.frame();
    EXPECT_EQ(Tool::Roads, editor.tool);
    ASSERT_EQ(1, editor.tourStep);

    Network& map = editor.network;
    map.addRoad(map.addNode({200, 0, 0}), map.addNode({300, 0, 0}), map.roads.front().profile);
    editor.drawing = true;
    screen.frame();
    EXPECT_EQ(1, editor.tourStep) << "the road still grows";
    editor.drawing = false;
    screen.frame();
    EXPECT_EQ(2, editor.tourStep);
}

TEST(Screen, ArrowsMoveTheSelectionAsTheViewerSeesIt) {
    constexpr float kEast = -float(M_PI) / 2;  // the yaw from which the camera looks that way
    const struct {
        bool above, grid;
        float yaw;
        std::initializer_list<int> keys;
        glm::vec3 move;
    } cases[] = {
        {true, false, 0, {GLFW_KEY_UP}, {0, 0, -1}},
        {false, false, kEast, {GLFW_KEY_UP}, {1, 0, 0}},
        {false, false, kEast, {GLFW_KEY_RIGHT}, {0, 0, 1}},
        {true, true, 0, {GLFW_KEY_LEFT_SHIFT, GLFW_KEY_RIGHT}, {50, 0, 0}},
    };
    for (const auto& c : cases) {
        EditorScreen screen(crossingMap());
        Editor& editor = screen.editor;
        editor.set2D(c.above);
        if (!c.above) editor.camera.yaw = c.yaw;
        editor.snapGrid = c.grid;
        editor.gridSize = 5;
        editor.sel = {SelKind::Node, editor.network.nodes.front().id, -1};
        const glm::vec3 camera = editor.camera.target;
        screen.press(c.keys);
        const glm::vec3 moved = editor.network.nodes.front().pos;
        EXPECT_NEAR(0, glm::distance(c.move, moved), 1e-3f) << moved.x << " " << moved.z;
        EXPECT_EQ(camera, editor.camera.target) << "the view stays";
        EXPECT_EQ(1u, editor.undoStack.size());
    }
}

TEST(Screen, AMapGrowsAndShrinksAroundItsCentre) {
    EditorScreen screen(crossingMap());
    Editor& editor = screen.editor;
    editor.network.terrain.mutableData()[200 * 513 + 300] = 12;  // at x = 88, z = -112
    editor.mapSizePopupRequest = true;
    screen.frame();
    pressWidget("Map size", {"Width x depth", 0});
    ImGui::GetCurrentContext()->NavNextActivateFlags = ImGuiActivateFlags_PreferInput;  // the number becomes a text field
    screen.frame();
    screen.frame();
    screen.type("512");
    screen.press({GLFW_KEY_ENTER});
    pressWidget("Map size", {"resize"});
    screen.frame();
    screen.frame();
    const Terrain& terrain = editor.network.terrain;
    EXPECT_EQ(257, terrain.resX);
    EXPECT_EQ(513, terrain.resZ);
    EXPECT_FLOAT_EQ(-256, terrain.originX);
    EXPECT_FLOAT_EQ(12, terrain.heightAt(88, -112));
    editor.undo();
    EXPECT_EQ(513, editor.network.terrain.resX);
}
