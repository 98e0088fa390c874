// All maps, or all projects: searched, sorted and shown as tiles.

#include <imgui.h>

#include <algorithm>
#include <cmath>

#include "model/text.h"
#include "services/platform.h"
#include "startmenu/start_menu.h"
#include "ui/fonts.h"
#include "ui/text_field.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr float kRowHeight = 34;
constexpr double kOpenedFirst = 1e12;  // s: later than any change, so that whatever was opened comes first

using Items = std::vector<const StartItem*>;

// Equal items keep their order.
void sortItems(Items& items, int mode) {
    const auto lastOpened = [](const StartItem* item) { return item->opened > 0 ? item->opened + kOpenedFirst : item->modified; };
    std::stable_sort(items.begin(), items.end(), [&](const StartItem* a, const StartItem* b) {
        if (mode == 1) return lowerCase(a->name) < lowerCase(b->name);
        return mode == 0 ? lastOpened(a) > lastOpened(b) : a->modified > b->modified;
    });
}

// On the middle line of a row that begins at `top`. Returns where the text ends.
float rowText(float x, float top, const std::string& text) {
    const ImVec2 at(x, top + (scaled(kRowHeight) - ImGui::GetFontSize()) / 2);
    textAt(ImGui::GetWindowDrawList(), at, uiFonts().body, 15, ui::packed(ui::kTextDim), text);
    return x + ImGui::CalcTextSize(text.c_str()).x;
}

}  // namespace

void StartMenu::pageBrowser(bool projects) {
    Items items;
    for (const StartItem& item : projects ? lists.projects : lists.maps) items.push_back(&item);
    for (const StartItem& item : lists.others)
        if (item.project == projects) items.push_back(&item);

    browserHeading(projects, items.size());
    searchRow(projects);
    const std::string wanted = lowerCase(searchText);
    std::erase_if(items, [&](const StartItem* item) { return lowerCase(item->name).find(wanted) == std::string::npos; });
    sortItems(items, sortMode);
    if (items.empty() && !wanted.empty())
        ui::text(uiFonts().body, 15, ui::kTextDim, "Nothing matches \"%s\".", searchText.c_str());
    else
        tileGrid(projects ? "projects" : "maps", items, 230, 0, projects ? NewTile::Project : NewTile::Map);
}

void StartMenu::browserHeading(bool projects, size_t count) {
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const float room = ImGui::GetContentRegionAvail().x;
    ui::text(uiFonts().bold, 30, ui::kText, projects ? "Projects" : "Maps");
    if (!listed)
        ui::text(uiFonts().body, 15, ui::kTextDim, kLooking);
    else
        ui::text(uiFonts().body, 15, ui::kTextDim, "%s · %s", counted(count, projects ? "project" : "map").c_str(),
                 projects ? "each holds several maps arranged side by side" : "each is a single piece of land");
    const float words = ImGui::GetItemRectMax().x, below = ImGui::GetItemRectMax().y;

    // On a narrow page the buttons take a row of their own.
    const char *add = projects ? "Add map to project" : "Add to a project", *caption = projects ? "New project" : "New map";
    const float width = ui::iconButtonWidth(add) + ui::iconButtonWidth(caption) + ui::iconButtonWidth("Open...") + scaled(16);
    const float left = at.x + room - width;
    const bool beside = left > words + scaled(16);
    ImGui::SetCursorScreenPos(beside ? ImVec2(left, at.y + scaled(6)) : ImVec2(at.x, below + scaled(10)));
    if (ui::iconButton("addmap", ui::Icon::Project, add, ImVec2(0, scaled(36)), false,
                       "Move a map that isn't in a project yet into one"))
        beginAddMapToProject("", "");
    ImGui::SameLine(0, scaled(8));
    if (ui::iconButton("new", ui::Icon::Plus, caption, ImVec2(0, scaled(36)), true)) projects ? beginNewProject() : beginNewMap();
    ImGui::SameLine(0, scaled(8));
    if (ui::iconButton("open", ui::Icon::Open, "Open...", ImVec2(0, scaled(36)))) projects ? beginOpenProject() : beginOpenMap();
    ImGui::SetCursorScreenPos(ImVec2(at.x, std::max(below, ImGui::GetItemRectMax().y) + scaled(22)));
}

void StartMenu::searchRow(bool projects) {
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const float room = ImGui::GetContentRegionAvail().x, height = scaled(kRowHeight);
    const float padding = (height - ImGui::GetFontSize()) / 2;

    ImGui::PushStyleVar(ImGuiStyleVar_FramePadding, ImVec2(scaled(34), padding));
    ImGui::SetNextItemWidth(std::min(0.45f * room, scaled(360)));
    if (focusSearch) ImGui::SetKeyboardFocusHere();
    focusSearch = false;
    needGlyphs(searchText);
    ui::textFieldWithHint("##search", projects ? "Search projects" : "Search maps", &searchText);
    ImGui::PopStyleVar();
    ui::drawIcon(ImGui::GetWindowDrawList(), ui::Icon::Search, ImVec2(at.x + scaled(17), at.y + height / 2), scaled(14),
                 ui::packed(ui::kTextDim), scaled(1.5f));

    float x = ImGui::GetItemRectMax().x + scaled(12);
    if (room > scaled(480)) x = rowText(x, at.y, "Sort by") + scaled(8);
    ImGui::SetCursorScreenPos(ImVec2(x, at.y));
    ImGui::PushStyleVar(ImGuiStyleVar_FramePadding, ImVec2(scaled(10), padding));
    ImGui::SetNextItemWidth(scaled(150));
    ImGui::Combo("##sort", &sortMode, "Last opened\0Name\0Last modified\0");
    ImGui::PopStyleVar();
    folderLink(at.y, at.x + room, projects ? app.paths.projects : app.paths.maps);
    ImGui::SetCursorScreenPos(ImVec2(at.x, at.y + height + scaled(16)));
}

// At the right end of the search row, as much of it as there is room for.
void StartMenu::folderLink(float top, float right, const std::string& folder) {
    const char* link = "Show in file manager";
    const std::string shown = pretty(folder);
    const float left = ImGui::GetItemRectMax().x + scaled(20);
    const float linkWidth = ImGui::CalcTextSize(link).x, shownWidth = ImGui::CalcTextSize(shown.c_str()).x + scaled(14);
    if (right - linkWidth < left) return;
    const bool both = right - linkWidth - shownWidth > left;
    if (both) rowText(right - linkWidth - shownWidth, top, shown);
    ImGui::SetCursorScreenPos(ImVec2(right - linkWidth, std::floor(top + (scaled(kRowHeight) - ImGui::GetFontSize()) / 2)));
    if (linkButton(link)) revealInFileBrowser(folder);
    if (!both && ImGui::IsItemHovered()) ImGui::SetTooltip("%s", shown.c_str());
}
