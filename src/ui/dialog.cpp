#include "ui/dialog.h"

#include <GLFW/glfw3.h>
#include <imgui.h>

#include <algorithm>
#include <cmath>

#include "ui/keys.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

// px at an interface scale of 1
constexpr float kMarginX = 28, kMarginY = 24, kAboveButtons = 8;
constexpr float kButtonHeight = 36, kSmallestButton = 100, kButtonGap = 8;
constexpr float kAroundDialog = 12;  // to the window's edge
constexpr float kLeastContents = 40;
const ImVec4 kDanger(0.78f, 0.22f, 0.18f, 1), kDangerHover(0.86f, 0.30f, 0.26f, 1);

// Of the open dialog. ImGui hides the frame in which it appears: that one measures the contents, with all the room there is, so
// that nothing scrolls out of sight.
float gContents = 0;  // px
int gDrawn = 0;       // the frame that measured them

float footerHeight() { return (kAboveButtons + kButtonHeight + kMarginY) * ui::dpi(); }

float buttonWidth(const ui::DialogButton& button) {
    return std::max(kSmallestButton * ui::dpi(), ui::iconButtonWidth(button.caption));
}

bool drawButton(const ui::DialogButton& button) {
    const ImVec2 size(buttonWidth(button), kButtonHeight * ui::dpi());
    if (!button.danger)
        return ui::iconButton(button.caption, button.icon, button.caption, size, button.answer == ui::Answer::Confirm);
    ImGui::PushStyleColor(ImGuiCol_Button, kDanger);
    ImGui::PushStyleColor(ImGuiCol_ButtonHovered, kDangerHover);
    ImGui::PushStyleColor(ImGuiCol_Text, ImVec4(1, 1, 1, 1));
    const bool clicked = ui::iconButton(button.caption, button.icon, button.caption, size);
    ImGui::PopStyleColor(3);
    return clicked;
}

ui::Answer typedAnswer(std::initializer_list<ui::DialogButton> buttons) {
    if (ImGui::IsWindowAppearing() || !ImGui::IsWindowFocused(ImGuiFocusedFlags_RootAndChildWindows)) return ui::Answer::None;
    if (ui::pressed(GLFW_KEY_ESCAPE)) return ui::Answer::Cancel;
    const bool safe =
        std::none_of(buttons.begin(), buttons.end(), [](const auto& button) { return button.danger || !button.enabled; });
    return safe && ui::pressed(GLFW_KEY_ENTER) ? ui::Answer::Confirm : ui::Answer::None;
}

}  // namespace

namespace ui {

bool beginDialog(const char* name, float width) {
    const ImGuiViewport& screen = *ImGui::GetMainViewport();
    const ImVec2 room(screen.Size.x - 2 * kAroundDialog * dpi(), screen.Size.y - 2 * kAroundDialog * dpi());
    width = std::min(width * dpi(), room.x);

    const float most = std::max(kLeastContents * dpi(), room.y - footerHeight());
    const float height = gDrawn == ImGui::GetFrameCount() - 1 ? std::min(gContents, most) : most;
    ImGui::SetNextWindowPos(ImVec2(screen.Pos.x + screen.Size.x / 2, screen.Pos.y + screen.Size.y / 2), ImGuiCond_Always,
                            ImVec2(0.5f, 0.5f));
    ImGui::SetNextWindowSize(ImVec2(width, height + footerHeight()));
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, ImVec2(0, 0));
    ImGui::PushStyleColor(ImGuiCol_PopupBg, darkTheme() ? kBgDeep : kBg);
    const bool open = ImGui::BeginPopupModal(name, nullptr,
                                             ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoResize | ImGuiWindowFlags_NoMove |
                                                 ImGuiWindowFlags_NoScrollbar | ImGuiWindowFlags_NoSavedSettings);
    ImGui::PopStyleColor();
    ImGui::PopStyleVar();
    if (!open) return false;
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, ImVec2(kMarginX * dpi(), kMarginY * dpi()));
    // A scroll bar that is not needed would come and go: it narrows the contents, which changes their height.
    const ImGuiWindowFlags bar = gContents > most ? 0 : ImGuiWindowFlags_NoScrollbar;
    ImGui::BeginChild("##contents", ImVec2(width, height), false, ImGuiWindowFlags_AlwaysUseWindowPadding | bar);
    ImGui::PopStyleVar();
    return true;
}

void typeIntoNextField() {
    if (ImGui::IsWindowAppearing() || ui::pressed(GLFW_KEY_ENTER)) ImGui::SetKeyboardFocusHere();
}

Answer dialogButtons(std::initializer_list<DialogButton> buttons) {
    gContents = std::ceil(ImGui::GetCursorPosY() - ImGui::GetStyle().ItemSpacing.y + kMarginY * dpi());
    const float top = ImGui::GetWindowHeight();
    gDrawn = ImGui::GetFrameCount();
    ImGui::EndChild();

    float width = -kButtonGap * dpi();
    for (const DialogButton& button : buttons) width += buttonWidth(button) + kButtonGap * dpi();
    ImGui::SetCursorPos(ImVec2(ImGui::GetWindowWidth() - kMarginX * dpi() - width, top + kAboveButtons * dpi()));
    Answer answer = typedAnswer(buttons);
    for (const DialogButton& button : buttons) {
        ImGui::BeginDisabled(!button.enabled);
        if (drawButton(button)) answer = button.answer;
        ImGui::EndDisabled();
        ImGui::SameLine(0, kButtonGap * dpi());
    }
    if (answer == Answer::Cancel) ImGui::CloseCurrentPopup();
    return answer;
}

}  // namespace ui
