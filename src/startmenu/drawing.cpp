#include "startmenu/drawing.h"

#include <epoxy/gl.h>
#include <imgui_internal.h>

#include <algorithm>
#include <cmath>

#include "render/image.h"
#include "render/texture.h"
#include "ui/fonts.h"
#include "ui/theme.h"

namespace {

constexpr float kDash = 6, kDashStep = 12, kDashWidth = 1.5f;

ImTextureID id(const Picture& picture) { return ImTextureID(intptr_t(picture.texture)); }

}  // namespace

float scaled(float px) { return px * ui::dpi(); }
ImVec2 scaled(float x, float y) { return ImVec2(x * ui::dpi(), y * ui::dpi()); }

void gap(float height) { ImGui::Dummy(ImVec2(0, scaled(height))); }

ImVec2 textSize(ImFont* family, float px, const std::string& text) {
    const ImFont* font = fontAt(family, px);
    return font->CalcTextSizeA(font->FontSize, FLT_MAX, 0, text.data(), text.data() + text.size());
}

void textAt(ImDrawList* list, ImVec2 at, ImFont* family, float px, ImU32 colour, const std::string& text, float width) {
    needGlyphs(text);
    const char* end = text.data() + text.size();
    at = ImVec2(std::floor(at.x), std::floor(at.y));
    ImGui::PushFont(fontAt(family, px));
    if (width <= 0) {
        list->AddText(at, colour, text.data(), end);
    } else {
        ImGui::PushStyleColor(ImGuiCol_Text, colour);
        const float right = at.x + width;
        ImGui::RenderTextEllipsis(list, at, ImVec2(right, at.y + 2 * ImGui::GetFontSize()), right, right, text.data(), end,
                                  nullptr);
        ImGui::PopStyleColor();
    }
    ImGui::PopFont();
}

void wrappedText(const ImVec4& colour, const char* text, float width) {
    ImGui::PushTextWrapPos(ImGui::GetCursorPosX() + width);
    ImGui::PushStyleColor(ImGuiCol_Text, colour);
    ImGui::TextUnformatted(text);
    ImGui::PopStyleColor();
    ImGui::PopTextWrapPos();
}

bool linkButton(const char* label, const char* id) {
    ImGui::PushID(id ? id : label);
    const bool clicked = ImGui::InvisibleButton("##link", ImGui::CalcTextSize(label));
    ImGui::PopID();
    const ImVec2 from = ImGui::GetItemRectMin(), to = ImGui::GetItemRectMax();
    const bool hovered = ImGui::IsItemHovered();
    const ImU32 colour = ui::packed(hovered ? ui::kAccentHover : ui::kAccent);
    ImGui::GetWindowDrawList()->AddText(from, colour, label);
    if (hovered) {
        ImGui::GetWindowDrawList()->AddLine(ImVec2(from.x, to.y), to, colour);
        ImGui::SetMouseCursor(ImGuiMouseCursor_Hand);
    }
    return clicked;
}

void dashedLine(ImDrawList* list, ImVec2 from, ImVec2 to, ImU32 colour) {
    const ImVec2 way(to.x - from.x, to.y - from.y);
    const float length = std::hypot(way.x, way.y);
    if (length <= 0) return;
    const auto point = [&](float at) { return ImVec2(from.x + way.x * at / length, from.y + way.y * at / length); };
    for (float at = 0; at < length; at += scaled(kDashStep))
        list->AddLine(point(at), point(std::min(at + scaled(kDash), length)), colour, scaled(kDashWidth));
}

void setPicture(Picture& picture, const Image& image) {
    if (picture.texture) glDeleteTextures(1, &picture.texture);
    picture = {uploadTexture(image), image.width, image.height};
}

void drawContained(ImDrawList* list, const Picture& picture, ImVec2 min, ImVec2 max) {
    if (!picture.texture || picture.width < 1 || picture.height < 1) return;
    const ImVec2 box(max.x - min.x, max.y - min.y);
    const float scale = std::min(box.x / float(picture.width), box.y / float(picture.height));
    const ImVec2 size(float(picture.width) * scale, float(picture.height) * scale);
    const ImVec2 from(min.x + (box.x - size.x) / 2, min.y + (box.y - size.y) / 2);
    list->AddImage(id(picture), from, ImVec2(from.x + size.x, from.y + size.y));
}

void drawCovering(ImDrawList* list, const Picture& picture, ImVec2 min, ImVec2 max) {
    if (!picture.texture || picture.width < 1 || picture.height < 1) return;
    const ImVec2 box(max.x - min.x, max.y - min.y);
    const float scale = std::max(box.x / float(picture.width), box.y / float(picture.height));
    // The margins that are cut off, as shares of the picture.
    const ImVec2 cut((1 - box.x / (float(picture.width) * scale)) / 2, (1 - box.y / (float(picture.height) * scale)) / 2);
    list->AddImage(id(picture), min, max, cut, ImVec2(1 - cut.x, 1 - cut.y));
}
