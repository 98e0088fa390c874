#pragma once
// Presses a button or tick box as the keyboard does, wherever it stands: tests need not know a panel's layout.

#include <gtest/gtest.h>
#include <imgui_internal.h>

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <variant>

#include "services/input.h"

// Labels and numbers of `ImGui::PushID`, from the window down to the widget.
using WidgetPath = std::initializer_list<std::variant<const char*, int>>;

inline ImGuiID widgetId(const char* window, WidgetPath path) {
    for (const ImGuiWindow* open : ImGui::GetCurrentContext()->Windows) {
        if (!std::strstr(open->Name, window)) continue;
        ImGuiID id = open->ID;
        for (const auto& part : path)
            id = std::holds_alternative<int>(part) ? ImHashData(&std::get<int>(part), sizeof(int), id)
                                                   : ImHashStr(std::get<const char*>(part), 0, id);
        return id;
    }
    ADD_FAILURE() << window << " is not open";
    return 0;
}

// Puts the pointer on a widget as a hand does: over its window until it is there. `frame` draws the next picture.
template <class Frame>
void pointAtWidget(const char* window, WidgetPath path, Frame frame) {
    const ImGuiID id = widgetId(window, path);
    const ImGuiContext& context = *ImGui::GetCurrentContext();
    const auto open = std::find_if(context.Windows.begin(), context.Windows.end(),
                                   [&](const ImGuiWindow* shown) { return std::strstr(shown->Name, window); });
    if (!id || open == context.Windows.end()) return;
    const ImRect room = (*open)->Rect();
    for (const float x : {60.f, 200.f, 300.f, 400.f})  // behind a caption the field begins farther right
        for (float y = room.Min.y + 8; y < room.Max.y; y += 8) {
            input::moveMouse(room.Min.x + x, y);
            frame();
            if (context.HoveredId == id) return;
        }
    ADD_FAILURE() << "the widget is out of sight";
}

// It is pressed in the next frame.
inline void pressWidget(const char* window, WidgetPath path) {
    if (const ImGuiID id = widgetId(window, path)) ImGui::ActivateItem(id);
}
