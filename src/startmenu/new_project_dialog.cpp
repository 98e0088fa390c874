
#include "services/disks.h"
#include "services/files.h"
#include "startmenu/start_menu.h"
#include "ui/dialog.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr float kPictureWidth = 250, kPictureHeight = 180;

}  // namespace

void StartMenu::beginNewProject() {
    newFolder = app.paths.projects;
    newName = uniqueName(app.paths.projects, "Untitled project", "");
    newProjectRequest = true;
}

void StartMenu::newProjectModal() {
    if (newProjectRequest) ImGui::OpenPopup("New project");
    newProjectRequest = false;
    if (!ui::beginDialog("New project", 720)) return;

    const ImVec2 size = scaled(kPictureWidth, kPictureHeight);
    if (ImGui::GetContentRegionAvail().x > 2 * size.x) {
        const ImVec2 at = ImGui::GetCursorScreenPos(), to(at.x + size.x, at.y + size.y);
        ImGui::GetWindowDrawList()->AddRectFilled(at, to, ui::packed(ui::bpAdapt(kProjectPaper)));
        drawCovering(ImGui::GetWindowDrawList(), projectArt, at, to);
        ImGui::Dummy(size);
        ImGui::SameLine(0, scaled(24));
    }
    ImGui::BeginGroup();
    ui::text(uiFonts().bold, 24, ui::kText, "New project");
    wrappedText(ui::kTextDim,
                "A project is a folder of maps arranged side by side. You add maps in the project view by drawing them on its "
                "grid; roads can run from one map into the next.",
                ImGui::GetContentRegionAvail().x);
    nameField();
    folderRow("Where should the project folder be created?", kProjectFolderDialog);
    ImGui::EndGroup();

    const ui::Answer answer = ui::dialogButtons(
        {{ui::Answer::Cancel, ui::Icon::Back, "Cancel"}, {ui::Answer::Confirm, ui::Icon::Plus, "Create project"}});
    if (answer == ui::Answer::Confirm && newProjectConfirmed()) ImGui::CloseCurrentPopup();
    ImGui::EndPopup();
}

bool StartMenu::newProjectConfirmed() {
    const std::string name = sanitize(newName), path = newFolder + "/" + name;
    if (name.empty()) return showError("Please give the project a name."), false;
    if (pathExists(path)) return showError("A folder called \"" + name + "\" already exists there."), false;
    menuAction.kind = MenuAction::NewProject;
    menuAction.path = path;
    menuAction.name = name;
    return true;
}
