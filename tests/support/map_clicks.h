#pragma once
// A map that is clicked and dragged with one tool, 2 pixels to a metre.

#include <initializer_list>

#include "editor/tools/select_tool.h"
#include "support/map_pointer.h"

struct MapClicks : MapPointer {
    using ToolInput = std::function<void(Editor&)>;

    explicit MapClicks(Network map, ToolInput input = &selectToolInput)
        : MapPointer([this](Editor&) { toolInput(editor); }), toolInput(std::move(input)) {
        editor.network = std::move(map);
        editor.camera.target = {0, 0, 0};
        editor.camera.halfHeight = 150;
        frame();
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

    ToolInput toolInput;

private:
    void pressAndPull(const glm::vec3& from, const glm::vec3& to, std::initializer_list<int> keys, int code) {
        for (const int held : keys) key(held, true);
        moveTo(from);
        button(code, true);
        moveTo((from + to) / 2.f);
        moveTo(to);
        button(code, false);
        for (const int held : keys) key(held, false);
    }
};
