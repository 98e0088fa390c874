#pragma once
// Text fields for strings of any length.

#include <imgui.h>

#include <string>

namespace ui {

// As in ImGui. They return whether the text changed, or was entered where the flags ask for that.
bool textField(const char* label, std::string* text, ImGuiInputTextFlags flags = 0);
bool textFieldWithHint(const char* label, const char* hint, std::string* text, ImGuiInputTextFlags flags = 0);
bool textArea(const char* label, std::string* text, const ImVec2& size);

}  // namespace ui
