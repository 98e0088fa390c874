// The bars and panels around the map, used with the mouse.

#include <gtest/gtest.h>

#include <set>

#include "editor/editor.h"
#include "editor/layout.h"
#include "editor/tool_table.h"
#include "support/imgui_frames.h"
#include "support/maps.h"

namespace {

struct Screen : testing::Test {
    Screen() {
        editor.geoCache.gpu = false;
        editor.network = crossingMap();
        ImGui::GetIO().DisplaySize = {1280, 800};
        frame();
    }
    void frame() {
        frames.run([&] { editor.frame(nullptr, 1 / 60.f); });
    }
    void click(float x, float y) {
        input::moveMouse(x, y);
        frame();
        input::button(0, true);
        input::button(0, false);
        frame();
    }
    float top() const { return ImGui::GetFrameHeight() + editorToolbarHeight(); }

    ImGuiFrames frames;
    Renderer renderer;
    Editor editor{renderer};
};

}  // namespace

TEST_F(Screen, EveryToolOfTheRailCanBePicked) {
    std::set<Tool> picked;
    for (float y = top() + 10; y < 800 - editorStatusHeight(); y += 12) {
        editor.mode = EditorMode::View;
        click(editorRailWidth() / 2, y);
        if (editor.mode == EditorMode::Edit) picked.insert(editor.tool);
    }
    EXPECT_EQ(toolTable().size(), picked.size());
}
