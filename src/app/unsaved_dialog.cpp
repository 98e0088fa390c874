#include "app/unsaved_dialog.h"

#include <imgui.h>

#include "ui/dialog.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

const char* const kTitle = "Unsaved changes";

}  // namespace

void openUnsavedDialog() { ImGui::OpenPopup(kTitle); }

UnsavedAnswer unsavedDialog(const std::string& document) {
    if (!ui::beginDialog(kTitle, 480)) return UnsavedAnswer::None;
    ui::text(uiFonts().bold, 20, ui::kText, "%s", kTitle);
    const std::string question = "Save the changes to \"" + document + "\"? Otherwise they are lost.";
    needGlyphs(question);
    ImGui::PushStyleColor(ImGuiCol_Text, ui::kTextDim);
    ImGui::TextWrapped("%s", question.c_str());
    ImGui::PopStyleColor();
    const ui::Answer answer = ui::dialogButtons({{ui::Answer::Other, ui::Icon::Delete, "Don't save"},
                                                 {ui::Answer::Cancel, ui::Icon::Back, "Cancel"},
                                                 {ui::Answer::Confirm, ui::Icon::Tick, "Save"}});
    if (answer != ui::Answer::None) ImGui::CloseCurrentPopup();
    ImGui::EndPopup();
    if (answer == ui::Answer::Confirm) return UnsavedAnswer::Save;
    return answer == ui::Answer::Other ? UnsavedAnswer::Discard : UnsavedAnswer::None;
}
