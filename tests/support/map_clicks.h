#pragma once
// A map that is clicked and dragged with one tool as a user does, without a window. It is seen from above, north up, with the
// origin in the middle and 2 pixels to a metre.

#include <GLFW/glfw3.h>

#include <functional>
#include <initializer_list>
#include <utility>

#include "editor/editor.h"
#include "support/imgui_frames.h"

struct MapClicks {
    using ToolInput = std::function<void(Editor&)>;

    explicit MapClicks(Network map, ToolInput toolInput = &Editor::selectToolInput) : toolInput(std::move(toolInput)) {
        editor.geoCache.gpu = false;
        editor.viewportSize = {800, 600};
        editor.network = std::move(map);
        editor.set2D(true);
        editor.camera.target = {0, 0, 0};
        editor.camera.halfHeight = 150;
        frame();
    }

    void frame() {
        frames.frame([&] {
            editor.prevMousePos = editor.mousePos;
            if (ImGui::IsMousePosValid()) editor.mousePos = {ImGui::GetIO().MousePos.x, ImGui::GetIO().MousePos.y};
            editor.cameraInput(1 / 60.f);
            toolInput(editor);
            editor.geoCache.update(editor.network);
        });
    }
    void settle() {
        do frame();
        while (input::waiting());
    }

    void point(const glm::vec3& place) {
        glm::vec2 px{0};
        editor.project(place, px);
        input::moveMouse(px.x, px.y);
        settle();
    }
    void press(bool down, int button = GLFW_MOUSE_BUTTON_LEFT) {
        input::button(button, down);
        settle();
    }

    // Keys are held meanwhile, such as GLFW_KEY_LEFT_SHIFT.
    void click(const glm::vec3& place, std::initializer_list<int> keys = {}, int button = GLFW_MOUSE_BUTTON_LEFT) {
        drag(place, place, keys, button);
    }
    void drag(const glm::vec3& from, const glm::vec3& to, std::initializer_list<int> keys = {},
              int button = GLFW_MOUSE_BUTTON_LEFT) {
        for (int i = 0; i < 30; ++i) frame();  // so that two clicks are no double click
        pressAndPull(from, to, keys, button);
    }
    void doubleClick(const glm::vec3& place) {
        click(place);
        pressAndPull(place, place, {}, GLFW_MOUSE_BUTTON_LEFT);
    }

    ImGuiFrames frames;
    Renderer renderer;
    Editor editor{renderer};
    ToolInput toolInput;

private:
    void pressAndPull(const glm::vec3& from, const glm::vec3& to, std::initializer_list<int> keys, int button) {
        for (const int key : keys) input::key(key, true);
        point(from);
        press(true, button);
        point((from + to) / 2.f);
        point(to);
        press(false, button);
        for (const int key : keys) input::key(key, false);
        settle();
    }
};
