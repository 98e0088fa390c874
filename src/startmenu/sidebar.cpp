#include "startmenu/sidebar.h"

#include <algorithm>
#include <cmath>

#include "services/version.h"
#include "startmenu/mark.h"
#include "startmenu/start_menu.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr float kSidebar = 232, kNarrowSidebar = 64;
constexpr float kRoomForWords = 760, kRoomForFullRows = 460;

bool isLow() { return ImGui::GetMainViewport()->Size.y < scaled(kRoomForFullRows); }

float sidebarPadding() { return scaled(isLow() ? 12.f : 22.f); }

// A row of the column. Without words its label is a tooltip.
bool pageRow(const char* label, ui::Icon icon, bool current, int count) {
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const ImVec2 size(ImGui::GetContentRegionAvail().x, scaled(isLow() ? 32.f : 36.f)), to(at.x + size.x, at.y + size.y);
    ImGui::PushID(label);
    const bool clicked = ImGui::InvisibleButton("##nav", size), hovered = ImGui::IsItemHovered();
    ImGui::PopID();

    ImDrawList* list = ImGui::GetWindowDrawList();
    if (current || hovered) list->AddRectFilled(at, to, ui::packed(current ? ui::kCardHover : ui::kCard), scaled(6));
    if (current)
        list->AddRectFilled(ImVec2(at.x, at.y + scaled(8)), ImVec2(at.x + scaled(3), to.y - scaled(8)), ui::packed(ui::kAccent),
                            scaled(1.5f));
    const float middle = (at.y + to.y) / 2;
    const float iconX = isNarrow() ? (at.x + to.x) / 2 : at.x + scaled(22);
    ui::drawIcon(list, icon, ImVec2(iconX, middle), scaled(16), ui::packed(current ? ui::kAccent : ui::kTextDim), scaled(1.5f));
    if (isNarrow()) {
        if (hovered) ImGui::SetTooltip("%s", label);
        return clicked;
    }
    const float top = middle - textSize(uiFonts().body, 15, label).y / 2;
    textAt(list, ImVec2(at.x + scaled(42), top), current ? uiFonts().semibold : uiFonts().body, 15,
           ui::packed(current ? ui::kText : ui::kTextDim), label);
    if (count >= 0) {
        const std::string number = std::to_string(count);
        const float x = to.x - scaled(12) - textSize(uiFonts().body, 15, number).x;
        textAt(list, ImVec2(x, top), uiFonts().body, 15, ui::packed(ui::kTextDim), number);
    }
    return clicked;
}

}  // namespace

bool isNarrow() { return ImGui::GetMainViewport()->Size.x < scaled(kRoomForWords); }
float sidebarWidth() { return std::round(scaled(isNarrow() ? kNarrowSidebar : kSidebar)); }

void StartMenu::sidebar() {
    ImGui::PushStyleColor(ImGuiCol_ChildBg, ui::kBgDeep);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, ImVec2(scaled(isNarrow() ? 10.f : 16.f), sidebarPadding()));
    ImGui::PushStyleVar(ImGuiStyleVar_ChildRounding, 0);
    ImGui::BeginChild("##sidebar", ImVec2(sidebarWidth(), 0), false,
                      ImGuiWindowFlags_AlwaysUseWindowPadding | ImGuiWindowFlags_NoScrollbar);
    ImGui::PopStyleVar(2);
    ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, scaled(8, 2));

    const ImVec2 at = ImGui::GetCursorScreenPos();
    ImDrawList* list = ImGui::GetWindowDrawList();
    const float mark = scaled(38), left = isNarrow() ? (ImGui::GetContentRegionAvail().x - mark) / 2 : 0;
    drawMark(list, ImVec2(at.x + left, at.y), mark);
    if (!isNarrow())
        textAt(list, ImVec2(at.x + scaled(50), at.y + (mark - textSize(uiFonts().display, 24, kProgramName).y) / 2),
               uiFonts().display, 24, ui::packed(ui::kText), kProgramName);
    ImGui::Dummy(ImVec2(mark, mark));
    gap(isLow() ? 6.f : 22.f);

    const auto elsewhere = [&](bool project) {
        return std::count_if(lists.others.begin(), lists.others.end(), [&](const StartItem& i) { return i.project == project; });
    };
    const int maps = int(lists.maps.size()) + int(elsewhere(false)), projects = int(lists.projects.size()) + int(elsewhere(true));
    const auto row = [&](const char* label, ui::Icon icon, MenuPage target, int count = -1) {
        if (pageRow(label, icon, page == target, count)) show(target);
    };
    row("Home", ui::Icon::Home, MenuPage::Home);
    row("Maps", ui::Icon::Map, MenuPage::Maps, maps);
    row("Projects", ui::Icon::Project, MenuPage::Projects, projects);
    gap(isLow() ? 2.f : 14.f);
    row("Settings", ui::Icon::Settings, MenuPage::Settings);
    row("About & credits", ui::Icon::Info, MenuPage::About);
    sidebarFoot();
    ImGui::PopStyleVar();
    ImGui::EndChild();
    ImGui::PopStyleColor();
}

// The way back to the editor, and out of the program, at the column's lower end.
void StartMenu::sidebarFoot() {
    const bool words = !isNarrow();
    const float version = words && !isLow() ? 26 : 0, resume = state.open ? (words ? 70.f : 44.f) : 0;
    const float bottom = ImGui::GetWindowHeight() - sidebarPadding();
    ImGui::SetCursorPosY(std::max(ImGui::GetCursorPosY(), bottom - scaled(36 + resume + version)));

    const float width = ImGui::GetContentRegionAvail().x;
    if (state.open) {
        if (words) ui::text(uiFonts().body, 12.5f, ui::kTextDim, "Open in the editor");
        if (words) gap(2);
        const std::string name = state.name + (state.unsaved ? " •" : "");
        const std::string tip = (words ? "" : name + "\n") + "Back to the editor (Esc)";
        if (ui::iconButton("resume", ui::Icon::Back, words ? name.c_str() : nullptr, ImVec2(width, scaled(36)), true,
                           tip.c_str()))
            menuAction.kind = MenuAction::Resume;
        gap(4);
    }
    ImGui::PushStyleColor(ImGuiCol_Button, ui::kCard);  // a plain one would vanish on this ground
    if (ui::iconButton("quit", ui::Icon::Leave, words ? "Quit" : nullptr, ImVec2(width, scaled(34)), false, words ? "" : "Quit"))
        menuAction.kind = MenuAction::Quit;
    ImGui::PopStyleColor();
    if (!version) return;
    gap(4);
    ui::text(uiFonts().body, 12, ui::kTextFaint, "Version %s · Early access", kVersion);
}
