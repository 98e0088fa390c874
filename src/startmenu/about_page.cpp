// What the program is, and what it is made of.

#include <algorithm>

#include "model/catalog.h"
#include "services/disks.h"
#include "services/platform.h"
#include "services/version.h"
#include "startmenu/credits.h"
#include "startmenu/mark.h"
#include "startmenu/start_menu.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr float kWidth = 900, kMark = 72;

// Name, author and licence. `ImGui::EndTable` follows when it returns true.
bool beginCredits(const char* id, const char* title) {
    gap(12);
    ui::text(uiFonts().semibold, 17, ui::kText, "%s", title);
    gap(2);
    const float width = std::min(ImGui::GetContentRegionAvail().x, scaled(kWidth));
    ImGui::PushStyleVar(ImGuiStyleVar_CellPadding, scaled(8, 7));
    const bool open = ImGui::BeginTable(id, 3, ImGuiTableFlags_RowBg | ImGuiTableFlags_BordersInnerH | ImGuiTableFlags_PadOuterX,
                                        ImVec2(width, 0));
    ImGui::PopStyleVar();
    if (!open) return false;
    ImGui::TableSetupColumn("Name", ImGuiTableColumnFlags_WidthStretch, 1.3f);
    ImGui::TableSetupColumn("By", ImGuiTableColumnFlags_WidthStretch, 1);
    ImGui::TableSetupColumn("License", ImGuiTableColumnFlags_WidthStretch, 0.8f);
    ImGui::PushFont(fontAt(uiFonts().semibold, 13));
    ImGui::TableHeadersRow();
    ImGui::PopFont();
    return true;
}

void cell(const std::string& text, const ImVec4& colour = ui::kText) {
    wrappedText(colour, text.c_str(), ImGui::GetContentRegionAvail().x);
}

void assetCredits() {
    if (!beginCredits("assets", "3D models and textures")) return;
    for (const AssetPack& pack : assetPacks()) {
        if (!pack.verified) continue;
        ImGui::TableNextColumn();
        cell(pack.label);
        const bool mustBeNamed = !pack.credit.empty() && pack.licence.find("CC0") == std::string::npos;
        if (mustBeNamed) cell(pack.credit, ui::kTextDim);
        ImGui::TableNextColumn();
        if (pack.homepage.empty())
            cell(pack.author);
        else if (linkButton(pack.author.c_str(), pack.folder.c_str()))
            openWithDefaultApp(pack.homepage);
        ImGui::TableNextColumn();
        cell(pack.licence);
    }
    ImGui::EndTable();
}

void softwareTable() {
    if (!beginCredits("software", "Software and fonts")) return;
    static const std::vector<SoftwareCredit> credits = softwareCredits();
    for (const SoftwareCredit& credit : credits) {
        ImGui::TableNextColumn();
        if (linkButton(credit.name.c_str())) openWithDefaultApp(credit.homepage);
        ImGui::TableNextColumn();
        cell(credit.authors);
        ImGui::TableNextColumn();
        cell(credit.licence);
    }
    ImGui::EndTable();
}

}  // namespace

void StartMenu::pageAbout() {
    const ImVec2 at = ImGui::GetCursorScreenPos();
    drawMark(ImGui::GetWindowDrawList(), at, scaled(kMark));
    ImGui::SetCursorScreenPos(ImVec2(at.x + scaled(kMark + 20), at.y + scaled(4)));
    ImGui::BeginGroup();
    ui::text(uiFonts().display, 38, ui::kText, "%s", kProgramName);
    ui::text(uiFonts().body, 15, ui::kTextDim, "Version %s · a road, terrain and map editor", kVersion);
    ImGui::EndGroup();
    ImGui::SetCursorScreenPos(ImVec2(at.x, at.y + scaled(kMark + 16)));

    if (ui::iconButton("notices", ui::Icon::Info, "Full license texts", ImVec2(0, scaled(32)))) {
        const std::string notices = app.paths.root + "/THIRD_PARTY_NOTICES.md";
        if (pathExists(notices))
            openWithDefaultApp(notices);
        else
            showError("THIRD_PARTY_NOTICES.md is missing from this installation.");
    }
    assetCredits();
    softwareTable();
}
