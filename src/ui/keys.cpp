#include "ui/keys.h"

#include <imgui.h>

namespace ui {

bool commandHeld() { return ImGui::GetIO().KeyCtrl || ImGui::GetIO().KeySuper; }

void keyUsed(int key) {
    constexpr float kHeldAlready = 1e-4f;  // s; a press is new only at 0
    ImGui::GetIO().KeysDownDuration[key] = kHeldAlready;
}

}  // namespace ui
