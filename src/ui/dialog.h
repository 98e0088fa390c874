#pragma once
// Modal dialogs of one look. Their buttons stay in sight however low the window is: what stands above them scrolls.
//
//   if (!ui::beginDialog("Rename", 440)) return;   after ImGui::OpenPopup("Rename")
//   …
//   if (ui::dialogButtons({{ui::Answer::Cancel, …}, {ui::Answer::Confirm, …}}) == ui::Answer::Confirm && rename())
//       ImGui::CloseCurrentPopup();
//   ImGui::EndPopup();

#include <initializer_list>

#include "ui/icons.h"

namespace ui {

enum class Answer { None, Cancel, Confirm, Other };

struct DialogButton {
    Answer answer;
    Icon icon;
    const char* caption;
    bool danger = false;  // red, and never pressed by Enter
    bool enabled = true;
};

bool beginDialog(const char* name, float width);  // px at an interface scale of 1

// Before the field that is to be typed in. After an Enter that did not close the dialog it takes up the keyboard again.
void typeIntoNextField();

// At the right end of the last row. Cancel, also through Escape, closes the dialog; Enter confirms.
Answer dialogButtons(std::initializer_list<DialogButton> buttons);

}  // namespace ui
