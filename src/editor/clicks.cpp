#include "editor/clicks.h"

#include <imgui.h>

#include "editor/editor.h"
#include "services/input.h"

bool takeClick(Editor& editor) {
    if (!ImGui::IsMouseClicked(0)) return false;
    // Also of the second and third of three, where the first only closed a list.
    if (ImGui::GetMouseClickedCount(0) > 1 && editor.clickTaken == input::presses() - 1) return false;
    noteClick(editor);
    return true;
}

void noteClick(Editor& editor) { editor.clickTaken = input::presses(); }
