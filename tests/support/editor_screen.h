#pragma once
// The whole editing screen without a window, used with mouse and keys.

#include <GLFW/glfw3.h>

#include <initializer_list>
#include <string>
#include <utility>

#include "editor/editor.h"
#include "support/imgui_frames.h"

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
    }
    void point(float x, float y) {
        input::moveMouse(x, y);
        frame();
    }
    void click(float x, float y) {
        point(x, y);
        input::button(0, true);
        input::button(0, false);
        frame();
    }
    void press(std::initializer_list<int> keys) {
        for (const int key : keys) input::key(key, true);
        for (const int key : keys) input::key(key, false);
        frame();
    }
    void type(const std::string& text) {
        input::type(text);
        frame();
    }

    ImGuiFrames frames;
    Renderer renderer;
    Editor editor{renderer};
};
