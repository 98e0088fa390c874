// Finding a command by a few letters and running it.

#include <gtest/gtest.h>
#include <imgui_internal.h>

#include <algorithm>
#include <glm/common.hpp>

#include "editor/command_table.h"
#include "editor/commands.h"
#include "editor/framing.h"
#include "editor/panels/screen.h"
#include "editor/panels/windows/command_palette.h"
#include "editor/panels/windows/map_size.h"
#include "editor/panels/windows/validation.h"
#include "support/editor_screen.h"
#include "support/maps.h"

namespace {

struct Palette : testing::Test {
    // Letter by letter in frames that are too slow for the field to have the caret at once.
    void run(const std::string& query) {
        screen.press({GLFW_KEY_LEFT_CONTROL, GLFW_KEY_K});
        for (const char letter : query) screen.type({letter});
        EXPECT_EQ(query, editor.palette->query);
        screen.press({GLFW_KEY_ENTER});
    }

    EditorScreen screen{crossingMap()};
    Editor& editor = screen.editor;
};

}  // namespace

TEST_F(Palette, AFewLettersRunTheCommandThatFitsBest) {
    const struct {
        const char* query;
        const char* label;
    } cases[] = {{"WATER", "Water tool"}, {"terr", "Terrain tool"}, {"file new", "New map..."}, {"map si", "Map size..."}};
    for (const auto& c : cases) {
        run(c.query);
        EXPECT_FALSE(editor.palette->open);
        ASSERT_FALSE(editor.palette->recent.empty());
        EXPECT_EQ(c.label, editor.palette->recent.front()) << c.query;
        editor.mapSize->popupRequest = false;
        editor.palette->recent.clear();
    }
}

TEST_F(Palette, ARowCanBeClicked) {
    screen.press({GLFW_KEY_LEFT_CONTROL, GLFW_KEY_K});
    screen.frame();
    screen.type("water tool");
    screen.frame();
    const ImGuiWindow* list = ImGui::FindWindowByName("##palette");
    screen.click(list->Pos.x + list->Size.x / 2, list->Pos.y + list->Size.y - 25);
    screen.frame();
    EXPECT_EQ(Tool::Water, editor.tool);
    EXPECT_FALSE(editor.palette->open);
}

// Its digits stand one by one in the other road's finding, too.
TEST_F(Palette, AFixIsFoundByTheWholeNumberOfItsRoadAndShowsItsPlace) {
    const Road& road = editor.network.roads[2];
    const glm::vec3 place(0, 0, 60);
    editor.work->findings->list = {
        {.code = "curve-radius",
         .message = "Road 248 bends at 80 m",
         .target = Diagnostic::Target::Road,
         .id = road.id,
         .pos = place,
         .fixes = {{.type = DiagFix::kLaneWidth, .label = "Widen", .id = road.id, .index = 0, .value = 5}}}};
    const float before = road.profile.lanes[0].width;
    editor.camera.target = {400, 0, 400};
    run("road 488");
    screen.frame();
    EXPECT_EQ(before, road.profile.lanes[0].width);
    screen.press({GLFW_KEY_ESCAPE});
    run("road 248");
    screen.frame();
    EXPECT_EQ(5, road.profile.lanes[0].width);
    glm::vec2 px;
    ASSERT_TRUE(editor.project(place, px));
    const Extent shown = freeView(editor);
    EXPECT_EQ(glm::clamp(px, shown.min, shown.max), px);
}

// The dialog takes Enter for "Resize".
TEST_F(Palette, TheKeyThatChoosesDoesNotAnswerTheDialog) {
    run("map size");
    for (int i = 0; i < 3; ++i) screen.frame();
    EXPECT_TRUE(editor.undoStack.empty());
}

TEST_F(Palette, FindsWhatTheMenusHold) {
    run("statistics");
    EXPECT_TRUE(editor.screen->showStats);
    run("shadows");
    EXPECT_FALSE(editor.viewSettings.shadows);
    run("quit");
    EXPECT_EQ(Editor::kQuit, editor.mainRequest);
    run("close project");
    EXPECT_EQ("Close project: Open a project first", editor.toastText);
}

TEST_F(Palette, WhatCannotRunSaysWhyAndStays) {
    run("undo");
    EXPECT_TRUE(editor.palette->open);
    EXPECT_EQ("Undo: Nothing to undo", editor.toastText);
    EXPECT_TRUE(editor.palette->recent.empty());
}

TEST_F(Palette, CommandsFollowWhatIsSelected) {
    const auto reason = [&](const std::string& label) {
        const std::vector<Command> all = commands(editor);
        const auto found = std::find_if(all.begin(), all.end(), [&](const auto& command) { return command.label == label; });
        return found == all.end() ? "missing" : found->reason;
    };
    const uint32_t junction = editor.network.nodes[0].id, end = editor.network.nodes[1].id, road = editor.network.roads[0].id;
    const struct {
        Sel sel;
        bool road, junction;
    } cases[] = {{{}, false, false},
                 {{SelKind::Road, road}, true, false},
                 {{SelKind::CurvePoint, road, 0}, true, false},
                 {{SelKind::Node, junction}, false, true},
                 {{SelKind::Node, end}, false, false}};
    for (const auto& c : cases) {
        editor.sel = c.sel;
        EXPECT_EQ(c.road, reason("Reverse the selected road").empty()) << int(c.sel.kind);
        EXPECT_EQ(c.junction, reason("Junction Editor").empty()) << int(c.sel.kind);
    }
    editor.documentOpen = false;
    EXPECT_EQ("Open a map first", reason("Save"));
    EXPECT_EQ("", reason("Open map..."));
}

TEST_F(Palette, KeysMenusAndHelpFindTheirRows) {
    const std::vector<CommandInfo>& table = commandTable();
    for (size_t i = 0; i < table.size(); ++i) EXPECT_EQ(i, size_t(table[i].id)) << table[i].label;

    screen.press({GLFW_KEY_LEFT_SHIFT, GLFW_KEY_V});
    EXPECT_TRUE(editor.semanticLook);
    screen.press({GLFW_KEY_V});
    EXPECT_FALSE(editor.semanticLook);
    EXPECT_FALSE(editor.linework) << "the key leaves the semantic look first";
    edit(editor, [](Network& map) { map.roads.clear(); });
    screen.press({GLFW_KEY_LEFT_CONTROL, GLFW_KEY_Z});
    EXPECT_EQ(4u, editor.network.roads.size());
    screen.press({GLFW_KEY_LEFT_CONTROL, GLFW_KEY_LEFT_SHIFT, GLFW_KEY_Z});
    EXPECT_TRUE(editor.network.roads.empty());
}
