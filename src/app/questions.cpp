#include "app/questions.h"

#include <imgui.h>

#include <filesystem>

#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

const char* const kUnsaved = "Unsaved changes";
const char* const kChanged = "Changed by another program";
const char* const kRestore = "Unsaved changes can be restored";

ui::Answer ask(const char* title, const std::string& question, std::initializer_list<ui::DialogButton> buttons) {
    if (!ui::beginDialog(title, 520)) return ui::Answer::None;
    ui::text(uiFonts().bold, 20, ui::kText, "%s", title);
    needGlyphs(question);
    ImGui::PushStyleColor(ImGuiCol_Text, ui::kTextDim);
    ImGui::TextWrapped("%s", question.c_str());
    ImGui::PopStyleColor();
    const ui::Answer answer = ui::dialogButtons(buttons);
    if (answer != ui::Answer::None) ImGui::CloseCurrentPopup();
    ImGui::EndPopup();
    return answer;
}

void openOnce(const char* title) {
    if (!ImGui::IsPopupOpen(title)) ImGui::OpenPopup(title);
}

}  // namespace

void openUnsavedDialog() { ImGui::OpenPopup(kUnsaved); }

ui::Answer unsavedDialog(const std::string& document) {
    return ask(kUnsaved, "Save the changes to \"" + document + "\"? Otherwise they are lost.",
               {{ui::Answer::Other, ui::Icon::Delete, "Don't save"},
                {ui::Answer::Cancel, ui::Icon::Back, "Cancel"},
                {ui::Answer::Confirm, ui::Icon::Tick, "Save"}});
}

ui::Answer changedFileDialog(const std::string& file) {
    openOnce(kChanged);
    return ask(kChanged,
               "\"" + std::filesystem::path(file).filename().string() +
                   "\" was changed by another program or window. Replace it, or save your map under another name?",
               {{ui::Answer::Other, ui::Icon::Delete, "Replace it", true},
                {ui::Answer::Cancel, ui::Icon::Back, "Cancel"},
                {ui::Answer::Confirm, ui::Icon::Tick, "Save as..."}});
}

ui::Answer restoreDialog(const std::string& document, double autosaved) {
    openOnce(kRestore);
    return ask(kRestore,
               "Korvantis closed before \"" + document + "\" was saved. You see the saved file; the changes were autosaved " +
                   ui::relativeTime(autosaved) + ".",
               {{ui::Answer::Other, ui::Icon::Delete, "Discard"},
                {ui::Answer::Cancel, ui::Icon::Back, "Not now"},
                {ui::Answer::Confirm, ui::Icon::Recover, "Restore"}});
}
