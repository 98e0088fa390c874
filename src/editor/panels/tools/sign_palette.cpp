// The traffic signs to place, by category, and how they are placed.

#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "editor/panels/tools/sign_tile.h"
#include "editor/tools/placing_tools.h"
#include "model/country.h"
#include "model/sign_catalogue.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr int kTilesPerRow = 6, kValuesPerRow = 7;

// In the catalogue's order.
std::vector<std::string> categories() {
    std::vector<std::string> names;
    for (const SignDef& sign : signCatalogue())
        if (std::ranges::find(names, sign.category) == names.end()) names.push_back(sign.category);
    return names;
}

std::string tooltipOf(const SignDef& def) {
    const std::string subtype = def.subtype == "-1" ? "" : ", subtype " + def.subtype;
    return def.label + "\nOpenDRIVE: country DE, type " + def.type + subtype;
}

void category(Editor& editor, const std::string& name, float tile) {
    ui::separatorText(name.c_str());
    PlacingTools& placing = *editor.placing;
    const bool drivesLeft = countryProfile(editor.network.country).drivesLeft;
    int column = 0;
    const std::vector<SignDef>& signs = signCatalogue();
    for (int kind = 0; kind < int(signs.size()); ++kind) {
        if (signs[kind].category != name) continue;
        if (column++ % kTilesPerRow) ImGui::SameLine(0, 4 * ui::dpi());
        if (signTile(editor.renderer.signAtlas, kind, placing.signValue, drivesLeft, tile, kind == placing.signKind,
                     tooltipOf(signs[kind]).c_str()))
            placing.signKind = kind;
    }
}

void limits(const Editor& editor, float& value) {
    const CountryProfile& country = countryProfile(editor.network.country);
    const int kind = editor.placing->signKind;
    value = nearestOffered(kind, country.mph, value);
    ui::separatorText("Limit");
    int column = 0;
    for (const int limit : offeredSpeeds(kind, country.mph)) {
        if (column++ % kValuesPerRow) ImGui::SameLine(0, 3 * ui::dpi());
        const bool chosen = std::abs(value - limit) < 0.5f;
        ImGui::PushStyleColor(ImGuiCol_Button, ImGui::GetStyleColorVec4(chosen ? ImGuiCol_ButtonHovered : ImGuiCol_Button));
        ImGui::PushStyleVar(ImGuiStyleVar_FramePadding, ImVec2(0, ImGui::GetStyle().FramePadding.y));
        if (ImGui::Button(std::to_string(limit).c_str(), ImVec2(38 * ui::dpi(), 0))) value = float(limit);
        ImGui::PopStyleVar();
        ImGui::PopStyleColor();
    }
    ImGui::SameLine();
    note("%s", speedUnit(country));
    noteWhoseLimit();
}

}  // namespace

void uiSignPalette(Editor& editor) {
    const float tile = std::floor((ImGui::GetContentRegionAvail().x - 20 * ui::dpi()) / kTilesPerRow);
    ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, ImVec2(ImGui::GetStyle().ItemSpacing.x, 4 * ui::dpi()));
    for (const std::string& name : categories()) category(editor, name, tile);
    PlacingTools& placing = *editor.placing;
    if (placing.signKind >= 0 && placing.signKind < int(signCatalogue().size()) && signCatalogue()[placing.signKind].hasValue)
        limits(editor, placing.signValue);
    ImGui::PopStyleVar();

    ui::separatorText("Placing");
    ImGui::TextWrapped("Click beside a road. The sign stands on the side you click and faces the traffic driving on that side.");
    ImGui::Checkbox("Face the other direction (R)", &placing.signFlip);
    note("Signs are exported to OpenDRIVE as signals (country DE).");
}
