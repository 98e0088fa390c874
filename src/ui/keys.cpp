#include "ui/keys.h"

#include <GLFW/glfw3.h>
#include <imgui.h>
#include <imgui_internal.h>

namespace {

constexpr float kHeldAlready = 1e-4f;  // s; a press is new only at 0

}  // namespace

namespace ui {

bool commandHeld() { return ImGui::GetIO().KeyCtrl || ImGui::GetIO().KeySuper; }

bool shiftHeld() { return ImGui::GetIO().KeyShift; }

bool pressed(int key, bool repeat) { return ImGui::IsKeyPressed(key, repeat); }

void consumeKey(int key) { ImGui::GetIO().KeysDownDuration[key] = kHeldAlready; }

void consumeKeys() {
    for (float& held : ImGui::GetIO().KeysDownDuration)
        if (held == 0) held = kHeldAlready;
}

void closePopupByKey() {
    const ImVector<ImGuiPopupData>& open = ImGui::GetCurrentContext()->OpenPopupStack;
    if (open.empty() || ImGui::GetIO().WantTextInput || !pressed(GLFW_KEY_ESCAPE)) return;
    if (!open.back().Window || open.back().Window->Flags & ImGuiWindowFlags_Modal) return;
    // A submenu goes with its menu: the pointer still rests on its row, and would open it again.
    int first = open.Size - 1;
    while (first > 0 && open[first].Window->Flags & ImGuiWindowFlags_ChildMenu) --first;
    ImGui::ClosePopupToLevel(first, true);
    consumeKey(GLFW_KEY_ESCAPE);
}

bool panelsHaveKeys() {
    const ImGuiIO& io = ImGui::GetIO();
    return io.WantCaptureKeyboard && io.ConfigFlags & ImGuiConfigFlags_NavEnableKeyboard;
}

}  // namespace ui
