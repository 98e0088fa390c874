#include <imgui.h>

#include <algorithm>
#include <string_view>

#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "editor/panels/windows/asset_browser.h"
#include "editor/tools/foliage_tool.h"
#include "model/catalog.h"
#include "model/foliage.h"
#include "model/text.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

// The last preset needs a pack that not everybody has.
int presetCount() {
    const auto tropical = [](const CatalogEntry& entry) { return entry.pack == kTropicalPack; };
    const bool there = allowUnverifiedAssets() && std::any_of(catalog().begin(), catalog().end(), tropical);
    return int(foliagePresets().size()) - !there;
}

void presets(Editor& editor) {
    ui::separatorText("Presets");
    constexpr int kPerRow = 3;
    const float gap = ImGui::GetStyle().ItemSpacing.x;
    const float width = std::floor((ImGui::GetContentRegionAvail().x - (kPerRow - 1) * gap) / kPerRow);
    ImGui::PushStyleVar(ImGuiStyleVar_FramePadding, ImVec2(0, ImGui::GetStyle().FramePadding.y));
    for (int i = 0; i < presetCount(); ++i) {
        if (i % kPerRow) ImGui::SameLine();
        if (ImGui::Button(foliagePresets()[i].name, ImVec2(width, 0))) setFoliagePreset(editor, i);
    }
    ImGui::PopStyleVar();
}

void scatterSet(Editor& editor) {
    ui::separatorText("Scatter set");
    note("Add models from the browser below.");
    std::vector<int>& set = editor.foliageTool->set;
    std::erase_if(set, [&](int model) { return editor.assetBrowser->damaged.count(model) > 0; });
    const int perRow = std::max(1, int(ImGui::GetContentRegionAvail().x / (58 * ui::dpi())));
    int removed = -1;
    ImGui::PushStyleVar(ImGuiStyleVar_FramePadding, ImVec2(3 * ui::dpi(), 3 * ui::dpi()));
    for (int i = 0; i < int(set.size()); ++i) {
        if (i % perRow) ImGui::SameLine();
        ImGui::PushID(i);
        assetThumb(editor, set[i], 44 * ui::dpi(), false);
        if (ImGui::IsItemHovered() && (ImGui::IsMouseClicked(1) || ImGui::IsMouseDoubleClicked(0))) removed = i;
        ImGui::PopID();
    }
    ImGui::PopStyleVar();
    if (removed >= 0) set.erase(set.begin() + removed);
    if (set.empty())
        warning("Empty: pick a preset or add assets.");
    else
        note("%zu model(s). Right-click one to remove it.", set.size());
    if (smallButton("Clear set")) set.clear();
}

void brush(Editor& editor) {
    ui::separatorText("Brush");
    FoliageTool& tool = *editor.foliageTool;
    logSliderRow("Radius", tool.radius, 1, 150, "%.0f m");
    logSliderRow("Density", tool.density, 0.05f, 60, "%.1f per 100 m2");
    logSliderRow("Min spacing", tool.spacing, 0.2f, 30, "%.1f m");
    rowCaption("Scale");
    ImGui::DragFloatRange2("##scale", &tool.scaleMin, &tool.scaleMax, 0.01f, 0.05f, 10, "%.2f", nullptr,
                           ImGuiSliderFlags_AlwaysClamp);
    ImGui::Checkbox("Avoid roads", &tool.avoidRoads);
    ui::sameLineIfFits("Avoid water", true);
    ImGui::Checkbox("Avoid water", &tool.avoidWater);
    ImGui::Checkbox("Shift-erase any prop (not only the set)", &tool.eraseAllProps);
    note("%s on the map (rendered instanced).", counted(editor.network.props.size(), "prop").c_str());
}

}  // namespace

void uiFoliagePanel(Editor& editor) {
    presets(editor);
    scatterSet(editor);
    brush(editor);
    ui::separatorText("Add models");
    uiAssetBrowser(editor, true);
}
