#pragma once
// One panel of the editor without the rest of the screen, in a window that is high enough to show all of it.

#include <functional>
#include <initializer_list>
#include <utility>
#include <variant>

#include "editor/editor.h"
#include "support/imgui_frames.h"
#include "support/press_widget.h"

struct PanelFrames {
    explicit PanelFrames(Network map, std::function<void(Editor&)> content = {}) : draw(std::move(content)) {
        ImGui::GetIO().DisplaySize = {420, 2500};  // what is scrolled out of sight cannot be pressed
        editor.geoCache.gpu = false;
        editor.network = std::move(map);
        frame();
    }

    void frame() {
        frames.run([&] {
            ImGui::SetNextWindowPos(ImVec2(0, 0));
            ImGui::SetNextWindowSize(ImGui::GetIO().DisplaySize);
            ImGui::Begin("panel");
            if (draw) draw(editor);
            ImGui::End();
        });
        editor.geoCache.update(editor.network);
    }
    // Labels and `PushID` numbers from the window down to the widget.
    void press(std::initializer_list<std::variant<const char*, int>> path, const char* window = "panel") {
        frame();
        pressWidget(window, path);
        for (int i = 0; i < 3; ++i) frame();
    }
    // An entry of a list that drops down.
    void choose(std::initializer_list<std::variant<const char*, int>> list, int entry, const char* label) {
        press(list);
        press({entry, label}, "##Combo_");
    }
    void pointAt(WidgetPath path, const char* window = "panel") {
        pointAtWidget(window, path, [&] { frame(); });
    }
    // Takes up a field, moves the pointer to these places right of where it was, and lets go.
    void pull(WidgetPath field, std::initializer_list<float> pixels) {
        pointAt(field);
        const ImVec2 from = ImGui::GetIO().MousePos;
        input::button(0, true);
        frame();
        for (const float right : pixels) {
            input::moveMouse(from.x + right, from.y);
            frame();
        }
        input::button(0, false);
        frame();
    }
    void click() {
        input::button(0, true);
        input::button(0, false);
        frame();
    }

    ImGuiFrames frames;
    Renderer renderer;
    Editor editor{renderer};
    std::function<void(Editor&)> draw;
};
