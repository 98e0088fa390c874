// What a hand on the mouse and keyboard expects of panels, and never does to the map by them.

#include <gtest/gtest.h>

#include "editor/panels/screen.h"
#include "editor/panels/windows/georeference.h"
#include "editor/panels/windows/map_size.h"
#include "editor/selection.h"
#include "editor/tool_table.h"
#include "support/editor_screen.h"
#include "support/maps.h"

class Hands : public testing::Test {
protected:
    EditorScreen screen{crossingMap()};
    Editor& editor = screen.editor;

    void SetUp() override {
        switchTool(editor, Tool::Select);
        selectOnly(editor, {SelKind::Road, editor.network.roads[0].id, -1});
        for (int i = 0; i < 3; ++i) screen.frame();
    }
    float startHeight() { return editor.network.node(editor.network.roads[0].a)->pos.y; }
    void pause() {  // so that the next click is no second one
        for (int i = 0; i < 30; ++i) screen.frame();
    }
};

TEST_F(Hands, ANumberIsTypedAfterOneClick) {
    screen.clickOn("Inspector", {"##Start height"});
    screen.type("67,5");
    screen.press({GLFW_KEY_BACKSPACE});
    screen.type("2");
    screen.press({GLFW_KEY_ENTER});
    EXPECT_FLOAT_EQ(67.2f, startHeight());
    EXPECT_EQ(Tool::Select, editor.tool);
    EXPECT_EQ(4u, editor.network.roads.size());

    pause();
    screen.clickOn("Inspector", {"##Start height"});
    ImGui::SetClipboardText("1,5");
    screen.press({GLFW_KEY_LEFT_CONTROL, GLFW_KEY_V});
    screen.press({GLFW_KEY_ENTER});
    EXPECT_EQ(1.5f, startHeight());
}

TEST_F(Hands, ALatitudeMayHaveAComma) {
    editor.network.geoOrigin = {.set = true, .lat = 50, .lon = 11.575};
    editor.geoWindow->open = true;
    for (int i = 0; i < 3; ++i) screen.frame();
    ImGui::SetWindowSize("Georeference", ImVec2(420, 700));
    ImGui::SetWindowPos("Georeference", ImVec2(300, 60));
    screen.frame();
    screen.clickOn("Georeference", {"Latitude", ""});
    screen.press({GLFW_KEY_LEFT_CONTROL, GLFW_KEY_A});
    screen.type("48,137");
    screen.press({GLFW_KEY_ENTER});
    EXPECT_DOUBLE_EQ(48.137, editor.network.geoOrigin.lat);
}

// With the caret in a number, the next shortcut would overwrite it.
TEST_F(Hands, TabSwitchesTheModeAndLeavesNumbersAlone) {
    screen.clickOn("Inspector", {"##Start height"});
    for (const int key : {GLFW_KEY_ENTER, GLFW_KEY_TAB}) {  // as quickly as slow pictures let them seem
        input::key(key, true);
        input::key(key, false);
    }
    screen.frame();
    EXPECT_EQ(EditorMode::View, editor.mode);
    screen.press({GLFW_KEY_TAB});
    EXPECT_EQ(EditorMode::Edit, editor.mode);
    screen.type("2");
    EXPECT_EQ(Tool::Roads, editor.tool);
    EXPECT_EQ(0, startHeight());

    // While one is typed, it goes on to the next.
    screen.press({GLFW_KEY_1});
    selectOnly(editor, {SelKind::Road, editor.network.roads[0].id, -1});
    pause();
    screen.clickOn("Inspector", {"##Start height"});
    screen.type("3");
    screen.press({GLFW_KEY_TAB});
    EXPECT_EQ(EditorMode::Edit, editor.mode);
    EXPECT_EQ(3, startHeight());
    EXPECT_TRUE(ImGui::GetIO().WantTextInput);
}

TEST_F(Hands, AKeyThatDeletesAfterAClickOnAPanelTellsWhat) {
    screen.click(640, 700);
    selectOnly(editor, {SelKind::Road, editor.network.roads[0].id, -1});
    editor.toast("", 0);
    screen.press({GLFW_KEY_BACKSPACE});
    EXPECT_EQ(3u, editor.network.roads.size());
    EXPECT_EQ("", editor.toastText);

    selectOnly(editor, {SelKind::Road, editor.network.roads[0].id, -1});
    for (int i = 0; i < 3; ++i) screen.frame();
    screen.clickOn("Inspector", {"##Start height"});
    screen.press({GLFW_KEY_ENTER});
    screen.press({GLFW_KEY_BACKSPACE});
    EXPECT_EQ(2u, editor.network.roads.size());
    EXPECT_NE(std::string::npos, editor.toastText.find("1 road removed")) << editor.toastText;
}

// Whoever lets go of Ctrl before the letter has not asked for more than the shortcut.
TEST_F(Hands, AShortcutNeverMovesTheView) {
    for (const int key : {GLFW_KEY_A, GLFW_KEY_D, GLFW_KEY_W, GLFW_KEY_Q, GLFW_KEY_E}) {
        const glm::vec3 before = editor.camera.target;
        const float yaw = editor.camera.yaw;
        input::key(GLFW_KEY_LEFT_CONTROL, true);
        input::key(key, true);
        input::key(GLFW_KEY_LEFT_CONTROL, false);
        for (int i = 0; i < 3; ++i) screen.frame();
        EXPECT_EQ(before, editor.camera.target) << char(key);
        EXPECT_EQ(yaw, editor.camera.yaw) << char(key);
        input::key(key, false);
        screen.press({key});
        EXPECT_TRUE(before != editor.camera.target || yaw != editor.camera.yaw) << char(key);
    }
}

TEST_F(Hands, TheMapLeavesKeysToADialog) {
    const glm::vec3 before = editor.camera.target;
    editor.mapSize->popupRequest = true;
    for (int i = 0; i < 3; ++i) screen.frame();
    input::key(GLFW_KEY_W, true);
    for (int i = 0; i < 3; ++i) screen.frame();
    EXPECT_EQ(before, editor.camera.target);
    input::key(GLFW_KEY_W, false);
    screen.press({GLFW_KEY_ESCAPE});
    screen.press({GLFW_KEY_W});
    EXPECT_NE(before, editor.camera.target);
}

// A panel that came back had the focus then.
TEST_F(Hands, EscClosesTheWindowThatIsWorkedIn) {
    editor.screen->showInspector = false;
    editor.geoWindow->open = true;
    for (int i = 0; i < 3; ++i) screen.frame();
    editor.screen->showInspector = true;
    for (int i = 0; i < 3; ++i) screen.frame();
    screen.press({GLFW_KEY_ESCAPE});
    EXPECT_FALSE(editor.geoWindow->open);
    EXPECT_NE(SelKind::None, editor.sel.kind);
}
