#pragma once
// Presses a button or tick box as the keyboard does, wherever it stands: tests need not know a panel's layout.

#include <gtest/gtest.h>
#include <imgui_internal.h>

#include <cstring>
#include <initializer_list>
#include <variant>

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

// It is pressed in the next frame.
inline void pressWidget(const char* window, WidgetPath path) {
    if (const ImGuiID id = widgetId(window, path)) ImGui::ActivateItem(id);
}
