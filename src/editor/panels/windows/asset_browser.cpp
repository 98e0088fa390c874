// Every model of the catalogue as a grid of pictures, by pack, with a search.

#include <epoxy/gl.h>
#include <imgui.h>

#include <algorithm>
#include <string>

#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "editor/panels/windows/asset_browser.h"
#include "editor/tools/foliage_tool.h"
#include "model/catalog.h"
#include "model/text.h"
#include "render/model_data.h"
#include "render/texture.h"
#include "ui/fonts.h"
#include "ui/text_field.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

// Models of one pack that the search found.
struct Group {
    const std::string& pack;
    std::vector<int> models;
};

std::vector<Group> matchingGroups(const std::string& query) {
    std::vector<Group> groups;
    const std::vector<CatalogEntry>& entries = catalog();
    for (int i = 0; i < int(entries.size()); ++i) {
        const CatalogEntry& entry = entries[i];
        if (!query.empty() && lowerCase(entry.name + " " + entry.category).find(query) == std::string::npos) continue;
        if (groups.empty() || groups.back().pack != entry.category) groups.push_back({entry.category, {}});
        groups.back().models.push_back(i);
    }
    return groups;
}

void toggle(std::vector<int>& set, int model) {
    if (!std::erase(set, model)) set.push_back(model);
}

// Whether a model can be shown, and so be used. Reads it where nobody did yet.
bool reads(Editor& editor, int id) {
    if (editor.renderer.models.get(id)) return true;
    std::string& reason = editor.assetBrowser->damaged[id];
    const CatalogEntry& entry = catalog()[id];
    ModelData ignored;
    if (reason.empty()) loadModelData(catalogRoot() + "/" + entry.file, "", ignored, &reason);
    return false;
}

void tooltip(Editor& editor, int id) {
    const CatalogEntry& entry = catalog()[id];
    const bool usable = reads(editor, id);
    needGlyphs(entry.key);
    ImGui::BeginTooltip();
    ImGui::TextUnformatted(entry.name.c_str());
    ImGui::PushStyleColor(ImGuiCol_Text, ui::kTextDim);
    ImGui::TextUnformatted(entry.category.c_str());
    if (const Model* model = editor.renderer.models.get(id)) {
        const glm::vec3 size = (model->boundsMax - model->boundsMin) * entry.scale;
        ImGui::Text("%.1f x %.1f x %.1f m, %d triangles", size.x, size.y, size.z, model->triangles);
    }
    ImGui::TextUnformatted(entry.key.c_str());
    ImGui::PopStyleColor();
    if (!usable) {
        ImGui::PushStyleColor(ImGuiCol_Text, ui::kWarn);
        ImGui::PushTextWrapPos(400 * ui::dpi());
        ImGui::Text("This model can't be used: %s", editor.assetBrowser->damaged[id].c_str());
        ImGui::PopTextWrapPos();
        ImGui::PopStyleColor();
    }
    ImGui::EndTooltip();
}

// The pack's own picture of a model; 0 when it has none.
uint32_t previewOf(AssetBrowser& browser, int id) {
    const CatalogEntry& entry = catalog()[id];
    if (entry.preview.empty()) return 0;
    const auto [known, isNew] = browser.previewTextures.try_emplace(id, 0);
    if (isNew) known->second = loadTextureFile(catalogRoot() + "/" + entry.preview, false);
    return known->second;
}

}  // namespace

AssetBrowser::~AssetBrowser() {
    for (const auto& [model, texture] : previewTextures)
        if (texture) glDeleteTextures(1, &texture);
}

void uiAssetBrowser(Editor& editor, bool pick) {
    ImGui::SetNextItemWidth(-FLT_MIN);
    AssetBrowser& browser = *editor.assetBrowser;
    ui::textFieldWithHint("##filter", "Search assets...", &browser.filter);
    note("%zu models from assets/. %s", catalog().size(), pick ? "Click to add/remove from the set." : "");
    ImGui::Separator();

    const std::string query = lowerCase(browser.filter);
    const float px = ui::dpi();
    constexpr float kLeastHeight = 220;  // px; the panel scrolls when its other sections fill it
    const float height = std::max(ImGui::GetContentRegionAvail().y, kLeastHeight * px);
    ImGui::BeginChild("assetgrid", ImVec2(0, height));
    ImGui::PushStyleVar(ImGuiStyleVar_FramePadding, ImVec2(2 * px, 2 * px));
    ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, ImVec2(5 * px, 5 * px));
    std::vector<int>& set = editor.foliageTool->set;
    const int columns = std::max(1, int(ImGui::GetContentRegionAvail().x / (68 * px)));
    for (const Group& group : matchingGroups(query)) {
        needGlyphs(group.pack);
        if (!query.empty()) ImGui::SetNextItemOpen(true);
        const std::string title = group.pack + "  (" + std::to_string(group.models.size()) + ")###" + group.pack;
        if (!ImGui::CollapsingHeader(title.c_str())) continue;
        for (size_t i = 0; i < group.models.size(); ++i) {
            const int model = group.models[i];
            if (i % columns) ImGui::SameLine();
            const bool chosen = std::count(set.begin(), set.end(), model) > 0;
            if (assetThumb(editor, model, 58 * px, chosen) && pick) toggle(set, model);
        }
    }
    ImGui::PopStyleVar(2);
    ImGui::EndChild();
}

bool assetThumb(Editor& editor, int model, float size, bool selected) {
    if (model < 0 || model >= int(catalog().size())) return false;
    const ImVec2 pad = ImGui::GetStyle().FramePadding;
    const ImVec2 whole(size + 2 * pad.x, size + 2 * pad.y);
    if (!ImGui::IsRectVisible(whole)) {
        ImGui::Dummy(whole);
        return false;
    }
    ImGui::PushID(model);
    AssetBrowser& browser = *editor.assetBrowser;
    const uint32_t preview = previewOf(browser, model);
    const bool mayDraw = browser.thumbnailBudget > 0;
    uint32_t texture = preview ? preview : editor.renderer.thumbnail(model, browser.thumbnailBudget);
    if (!texture && mayDraw) reads(editor, model);
    const bool damaged = browser.damaged.count(model);
    if (damaged) texture = 0;
    if (selected) ImGui::PushStyleColor(ImGuiCol_Button, ui::kAccent);
    // What the renderer drew stands upside down.
    const float top = preview ? 0 : 1;
    const bool clicked =
        texture ? ui::imageButton("##t", ImTextureID(intptr_t(texture)), ImVec2(size, size), ImVec2(0, top), ImVec2(1, 1 - top))
                : ImGui::Button(damaged ? "can't\nbe read" : "...", whole);
    if (selected) ImGui::PopStyleColor();
    if (ImGui::IsItemHovered()) tooltip(editor, model);
    ImGui::PopID();
    return clicked && reads(editor, model);  // nobody would see or find what a damaged one places
}
