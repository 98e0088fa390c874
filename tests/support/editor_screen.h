#pragma once
// The whole editing screen without a window, used with mouse and keys.

#include <GLFW/glfw3.h>
#include <gtest/gtest.h>

#include <cctype>
#include <initializer_list>
#include <string>
#include <utility>

#include "editor/editor.h"
#include "support/imgui_frames.h"
#include "support/press_widget.h"

struct EditorScreen {
    explicit EditorScreen(Network map, ImVec2 size = {1280, 800}) {
        ImGui::GetIO().DisplaySize = size;
        editor.geoCache.gpu = false;
        editor.network = std::move(map);
        editor.documentOpen = true;
        frame();
    }

    void frame() {
        frames.run([&] { editor.frame(nullptr, 1 / 60.f); });
        EXPECT_TRUE(!editor.editUnderWay || !ImGui::IsMouseDown(0) || ImGui::IsAnyItemActive() || holding(editor))
            << "An edit goes on with the mouse button, and the tool's `ToolInfo::holds` does not name it: nothing would end it.";
    }
    void point(float x, float y) {
        input::moveMouse(x, y);
        frame();
    }
    void click(float x, float y) {
        point(x, y);
        press(0);
    }
    void press(int button) {
        input::button(button, true);
        input::button(button, false);
        frame();
    }
    void press(std::initializer_list<int> keys) {
        for (const int key : keys) input::key(key, true);
        for (const int key : keys) input::key(key, false);
        frame();
    }
    void clickOn(const char* window, WidgetPath path) {
        pointAtWidget(window, path, [&] { frame(); });
        press(0);
    }
    // As by hand: each key goes down, brings its letter, and comes up.
    void type(const std::string& text) {
        for (const char letter : text) {
            const int key = std::toupper(static_cast<unsigned char>(letter));  // GLFW's codes are those of ASCII
            input::key(key, true);
            input::type({letter});
            input::key(key, false);
        }
        frame();
    }

    ImGuiFrames frames;
    Renderer renderer;
    Editor editor{renderer};
};
