#include "editor/clicks.h"

#include <imgui.h>

#include "editor/editor.h"
#include "services/input.h"

bool takeClick(Editor& editor) {
    if (!ImGui::IsMouseClicked(0)) return false;
    if (ImGui::IsMouseDoubleClicked(0) && editor.clickTaken == input::presses() - 1) return false;
    editor.clickTaken = input::presses();
    return true;
}
