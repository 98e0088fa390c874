// Moving a map that is in no project into one.

#include <imgui.h>

#include <algorithm>
#include <filesystem>

#include "project/project.h"
#include "services/disks.h"
#include "services/files.h"
#include "services/samples.h"
#include "startmenu/file_actions.h"
#include "startmenu/start_menu.h"
#include "ui/dialog.h"
#include "ui/fonts.h"
#include "ui/text_field.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace fs = std::filesystem;

namespace {

constexpr float kColumnGap = 16, kListHeight = 330, kLeastList = 130;
constexpr float kRestOfDialog = 330;  // px that the dialog needs beside its lists
constexpr float kRow = 58, kInset = 6, kPictureWidth = 74, kPictureHeight = 46;

const char* const kNew = "+";

void beginList(const char* id, const char* label, float width) {
    ImGui::BeginGroup();
    ImGui::PushStyleColor(ImGuiCol_Text, ui::kTextDim);
    ImGui::TextUnformatted(label);
    ImGui::PopStyleColor();
    const float room = ImGui::GetMainViewport()->Size.y - scaled(kRestOfDialog);
    ImGui::BeginChild(id, ImVec2(width, std::clamp(room, scaled(kLeastList), scaled(kListHeight))), true);
    ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, ImVec2(0, scaled(2)));
}

void endList() {
    ImGui::PopStyleVar();
    ImGui::EndChild();
}

}  // namespace

std::vector<const StartItem*> StartMenu::standaloneMaps() const {
    std::vector<const StartItem*> maps;
    for (const auto* list : {&lists.maps, &lists.others})
        for (const StartItem& item : *list)
            if (!item.project && !inProject(item.path)) maps.push_back(&item);
    return maps;
}

void StartMenu::beginAddMapToProject(const std::string& map, const std::string& project) {
    addMapPath = map;
    addMapProject = project;
    addMapNewName.clear();
    addMapRequest = true;
}

void StartMenu::addMapModal() {
    if (addMapRequest) ImGui::OpenPopup("Add map to project");
    addMapRequest = false;
    if (!ui::beginDialog("Add map to project", 820)) return;
    ui::text(uiFonts().bold, 24, ui::kText, "Add a map to a project");
    wrappedText(ui::kTextDim,
                "The map moves into the project folder and is placed next to the project's other maps. Its original file goes to "
                "the Trash, so it isn't in two places.",
                ImGui::GetContentRegionAvail().x);
    gap(6);
    mapChoice();
    ImGui::SameLine(0, scaled(kColumnGap));
    projectChoice();

    const bool ready =
        !addMapPath.empty() && !addMapProject.empty() && (addMapProject != kNew || !sanitize(addMapNewName).empty());
    const ui::Answer answer = ui::dialogButtons(
        {{ui::Answer::Cancel, ui::Icon::Back, "Cancel"}, {ui::Answer::Confirm, ui::Icon::Tick, "Add to project", false, ready}});
    if (answer == ui::Answer::Confirm && addMapConfirmed()) ImGui::CloseCurrentPopup();
    ImGui::EndPopup();
}

void StartMenu::mapChoice() {
    beginList("maps", "Map (not in a project yet)", (ImGui::GetContentRegionAvail().x - scaled(kColumnGap)) / 2);
    const std::vector<const StartItem*> maps = standaloneMaps();
    for (const StartItem* map : maps) {
        if (!choiceRow(map, map->path == addMapPath)) continue;
        addMapPath = map->path;
        if (addMapProject == kNew || addMapNewName.empty()) addMapNewName = map->name;
    }
    if (maps.empty()) wrappedText(ui::kTextDim, "Every map is already in a project.", ImGui::GetContentRegionAvail().x);
    endList();
    ImGui::EndGroup();
}

void StartMenu::projectChoice() {
    const float width = ImGui::GetContentRegionAvail().x;
    beginList("projects", "Project", width);
    if (choiceRow(nullptr, addMapProject == kNew)) addMapProject = kNew;
    for (const auto* list : {&lists.projects, &lists.others})
        for (const StartItem& item : *list)
            if (item.project && choiceRow(&item, item.path == addMapProject)) addMapProject = item.path;
    endList();
    if (addMapProject == kNew) {
        ImGui::SetNextItemWidth(width);
        needGlyphs(addMapNewName);
        ui::textFieldWithHint("##newproj", "New project name", &addMapNewName);
    }
    ImGui::EndGroup();
}

// A map or project, or without an item the project that is still to be made. What the editor has open can't be chosen.
bool StartMenu::choiceRow(const StartItem* item, bool selected) {
    const bool enabled = !item || !isOpenDocument(*item);
    ImGui::PushID(item ? item->path.c_str() : kNew);
    ImGui::BeginDisabled(!enabled);
    const bool clicked = ImGui::InvisibleButton("##row", ImVec2(std::max(1.f, ImGui::GetContentRegionAvail().x), scaled(kRow)));
    ImGui::EndDisabled();
    ImGui::PopID();
    if (!ImGui::IsItemVisible()) return clicked;

    const ImVec2 from = ImGui::GetItemRectMin(), to = ImGui::GetItemRectMax();
    ImDrawList* list = ImGui::GetWindowDrawList();
    if (selected || (enabled && ImGui::IsItemHovered()))
        list->AddRectFilled(from, to, ui::packed(selected ? ui::kAccent : ui::kCardHover), scaled(4));
    const ImVec2 box(from.x + scaled(kInset), from.y + scaled(kInset));
    const ImVec2 boxEnd(box.x + scaled(kPictureWidth), box.y + scaled(kPictureHeight));
    std::string caption = "created in your Projects folder";
    if (item) {
        const PreviewCache::Entry& preview = cache.get(item->path, item->project);
        list->AddRectFilled(box, boxEnd,
                            preview.ready ? preview.ground : ui::packed(ui::bpAdapt(item->project ? kProjectPaper : kMapPaper)));
        drawContained(list, {preview.texture, preview.width, preview.height}, box, boxEnd);
        tilesLoading |= !preview.ready && !preview.failed;
        caption = enabled ? preview.caption : "open in the editor - close it first";
    } else {
        list->AddRectFilled(box, boxEnd, ui::packed(ui::kFrame));
        ui::drawIcon(list, ui::Icon::Plus, ImVec2((box.x + boxEnd.x) / 2, (box.y + boxEnd.y) / 2), scaled(18),
                     ui::packed(ui::kText), scaled(2));
    }
    const float left = boxEnd.x + scaled(12), room = to.x - left - scaled(6);
    textAt(list, ImVec2(left, from.y + scaled(10)), uiFonts().semibold, 15,
           ui::packed(selected  ? ui::kOnAccent
                      : enabled ? ui::kText
                                : ui::kTextFaint),
           item ? item->name : "New project", room);
    textAt(list, ImVec2(left, from.y + scaled(32)), uiFonts().body, 13,
           ui::packed(selected ? ui::kOnAccent : ui::kTextDim, 0.85f), caption, room);
    return clicked;
}

// False while it cannot be done: the dialog stays open.
bool StartMenu::addMapConfirmed() {
    std::string project = addMapProject, error;
    bool done = true;
    if (project == kNew) {
        const std::string name = sanitize(addMapNewName);
        project = app.paths.projects + "/" + uniqueName(app.paths.projects, name, "");
        done = Project::create(project, name, &error);
        // After a failed move the next try goes on with the project that is there now.
        if (done) addMapProject = canon(project);
    }
    const std::string name = fs::path(addMapPath).stem().string();
    const bool sample = isSample(app.paths.root, addMapPath);
    done = done && addMapToProject(addMapPath, project, error);
    refresh();
    if (!done) return showError("Couldn't add the map: " + error), false;
    if (error.empty())
        message((sample ? "Copied \"" : "Moved \"") + name + "\" into project \"" + fs::path(project).filename().string() + "\"");
    else
        showError(error);
    selectedPath = canon(project);
    searchText.clear();  // it was for maps, and would hide the project
    show(MenuPage::Projects);
    return true;
}

bool StartMenu::addMapToProject(const std::string& map, const std::string& projectDir, std::string& error) {
    const bool sample = isSample(app.paths.root, map);
    if (!moveIntoProject(map, projectDir, sample, error)) return false;
    if (sample) return true;
    relist(map, "");
    changeRecent(map, "");
    return true;
}
