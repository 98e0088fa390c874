#include "ui/text_field.h"

#include <imgui_stdlib.h>

#include <cstring>

namespace ui {
namespace {

// ImGui keeps letters in 16 bits. It shortens an emoji, but still counts all of its bytes, and zeros fill the rest.
bool withoutZeros(bool result, std::string* text) {
    text->resize(std::strlen(text->c_str()));
    return result;
}

}  // namespace

bool textField(const char* label, std::string* text, ImGuiInputTextFlags flags) {
    return withoutZeros(ImGui::InputText(label, text, flags), text);
}

bool textFieldWithHint(const char* label, const char* hint, std::string* text, ImGuiInputTextFlags flags) {
    return withoutZeros(ImGui::InputTextWithHint(label, hint, text, flags), text);
}

bool textArea(const char* label, std::string* text, const ImVec2& size) {
    return withoutZeros(ImGui::InputTextMultiline(label, text, size), text);
}

}  // namespace ui
