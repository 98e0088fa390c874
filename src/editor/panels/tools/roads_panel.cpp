// The Roads tool's panel: how roads are drawn, the cross-sections they can have, and the decals.

#include <imgui.h>

#include <algorithm>
#include <cmath>

#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "editor/panels/tools/preset_files.h"
#include "editor/panels/tools/preset_row.h"
#include "editor/panels/tools/profile_editor.h"
#include "editor/tools/placing_tools.h"
#include "editor/tools/road_tool.h"
#include "ui/fonts.h"
#include "ui/text_field.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

void presetList(Editor& editor) {
    static const std::vector<Profile> builtins = builtinProfiles();
    for (size_t i = 0; i < builtins.size(); ++i) presetRow(editor, builtins[i], int(i), false);
    const std::vector<Profile>& own = editor.network.library;
    for (size_t i = 0; i < own.size(); ++i)
        if (presetRow(editor, own[i], int(i), true)) break;
}

void roadsModeButtons(Editor& editor) {
    constexpr struct {
        const char *label, *tip;
    } kModes[] = {{"Draw", "Draw roads"},
                  {"Decals", "Paint arrows, text and symbols onto roads"},
                  {"Signs", "Place road signs and traffic lights beside roads"}};
    const float width = std::floor((ImGui::GetContentRegionAvail().x - 2 * ImGui::GetStyle().ItemSpacing.x) / 3);
    for (int i = 0; i < 3; ++i) {
        if (i) ImGui::SameLine();
        const bool active = int(editor.roadTool->mode) == i;
        if (active) {
            ImGui::PushStyleColor(ImGuiCol_Button, ui::kAccent);
            ImGui::PushStyleColor(ImGuiCol_ButtonHovered, ui::kAccent);
            ImGui::PushStyleColor(ImGuiCol_Text, ui::kOnAccent);
        }
        const bool clicked = ImGui::Button(kModes[i].label, ImVec2(width, 0));
        if (active) ImGui::PopStyleColor(3);
        ui::tip(kModes[i].tip);
        if (clicked && !active) {
            endDraw(editor);
            editor.roadTool->mode = RoadsMode(i);
        }
    }
}

void placementSection(RoadTool& tool) {
    ui::separatorText("Placement");
    ImGui::Checkbox("Curve mode", &tool.drawCurve);
    ui::tip("Every segment takes a bend point first, then the end point.");
    ui::sameLineIfFits("On terrain", true);
    ImGui::Checkbox("On terrain", &tool.drawOnTerrain);
    ui::tip("New points sit on the terrain (plus the offset). Off: points use an absolute height.");
    dragRow(nullptr, tool.drawOnTerrain ? "Height offset" : "Height", tool.drawHeight, {0.1f, -30, 120}, "%.1f m");
    ui::tip("Elevation for new points (PgUp/PgDn). Add piers under elevated roads with the Piers tool.");
}

void newRoadSection(Editor& editor) {
    ui::separatorText("Profile for new roads");
    RoadTool& tool = *editor.roadTool;
    const float save = ImGui::CalcTextSize("Save to library").x + 2 * ImGui::GetStyle().FramePadding.x;
    ImGui::SetNextItemWidth(ImGui::GetContentRegionAvail().x - save - ImGui::GetStyle().ItemSpacing.x);
    ui::textField("##name", &tool.drawProfile.name);
    ImGui::SameLine();
    if (ImGui::Button("Save to library")) {
        editor.network.library.push_back(tool.drawProfile);
        editor.dirty = true;
    }
    ui::tip("Keeps this cross-section among the map's presets");
    uiProfileEditor(editor, tool.drawProfile, "draw", false);

    ui::separatorText("Furniture for new roads");
    const struct {
        const char* label;
        bool& value;
    } boxes[] = {{"Lights L", tool.drawTemplate.lightsLeft},
                 {"Lights R", tool.drawTemplate.lightsRight},
                 {"Trees L", tool.drawTemplate.treesLeft},
                 {"Trees R", tool.drawTemplate.treesRight}};
    for (const auto& box : boxes) {
        if (&box != boxes) ui::sameLineIfFits(box.label, true);
        ImGui::Checkbox(box.label, &box.value);
    }
}

// The decal's picture in the middle of a square, upright.
void drawDecal(const Renderer& renderer, const DecalInfo& info, ImVec2 from, float side) {
    constexpr float kAtlas = 1024;  // px
    const glm::vec4 r = info.rect / kAtlas;
    const float across = info.rotated ? r.w : r.z, along = info.rotated ? r.z : r.w;
    const float scale = side / std::max(across, along);
    const ImVec2 half(across * scale / 2, along * scale / 2), middle(from.x + side / 2, from.y + side / 2);
    ImVec2 corners[4] = {{middle.x - half.x, middle.y - half.y},
                         {middle.x + half.x, middle.y - half.y},
                         {middle.x + half.x, middle.y + half.y},
                         {middle.x - half.x, middle.y + half.y}};
    if (info.mirrored) {
        std::swap(corners[0], corners[1]);
        std::swap(corners[2], corners[3]);
    }
    const ImVec2 topLeft(r.x, r.y), topRight(r.x + r.z, r.y), bottomRight(r.x + r.z, r.y + r.w), bottomLeft(r.x, r.y + r.w);
    const ImTextureID atlas = reinterpret_cast<ImTextureID>(uintptr_t(renderer.decalAtlas));
    ImDrawList* list = ImGui::GetWindowDrawList();
    // A lying picture has its top towards +x.
    if (info.rotated)
        list->AddImageQuad(atlas, corners[0], corners[1], corners[2], corners[3], topRight, bottomRight, bottomLeft, topLeft);
    else
        list->AddImageQuad(atlas, corners[0], corners[1], corners[2], corners[3], topLeft, topRight, bottomRight, bottomLeft);
}

constexpr float kTileText = 11.5f;  // px

void decalTile(Editor& editor, DecalKind kind, float side) {
    const float s = ui::dpi(), inset = 8 * s;
    const DecalInfo& info = decalInfo(kind);
    PlacingTools& placing = *editor.placing;
    const bool selected = placing.decalKind == kind;
    ImGui::PushID(int(kind));
    ImGui::BeginGroup();
    if (ImGui::InvisibleButton("##d", ImVec2(side, side))) {
        placing.decalKind = kind;
        placing.decalSize = decalInfo(kind).length;
    }
    const ImVec2 from = ImGui::GetItemRectMin(), to = ImGui::GetItemRectMax();
    ImDrawList* list = ImGui::GetWindowDrawList();
    // The paint is white: it needs dark ground in both themes.
    list->AddRectFilled(from, to, ImGui::IsItemHovered() ? IM_COL32(82, 88, 95, 255) : IM_COL32(66, 71, 77, 255), 6 * s);
    if (editor.renderer.decalAtlas) drawDecal(editor.renderer, info, ImVec2(from.x + inset, from.y + inset), side - 2 * inset);
    if (selected) list->AddRect(from, to, ui::packed(ui::kAccent), 6 * s, 0, 2.5f * s);
    ImFont* font = fontAt(uiFonts().body, kTileText);
    const float width = font->CalcTextSizeA(font->FontSize, FLT_MAX, 0, info.name).x;
    list->AddText(font, font->FontSize, ImVec2(std::round((from.x + to.x - width) / 2), to.y + 3 * s),
                  ui::packed(selected ? ui::kText : ui::kTextDim), info.name);
    ImGui::Dummy(ImVec2(side, font->FontSize));
    ImGui::EndGroup();
    ImGui::PopID();
}

void decalsPanel(Editor& editor) {
    ImGui::Spacing();
    dragRow(nullptr, "Rotation", editor.placing->decalRotation, {1, -360, 360}, "%.0f deg");
    dragRow(nullptr, "Size", editor.placing->decalSize, {0.05f, 0.3f, 30}, "%.1f m");
    ImGui::TextWrapped(
        "Pick a decal, then click on a road (it follows the road and snaps to lane centres; Alt = free). R rotates.");
    ImGui::Spacing();

    const float gap = ImGui::GetStyle().ItemSpacing.x, room = ImGui::GetContentRegionAvail().x;
    const int columns = std::max(1, int(room / (100 * ui::dpi())));
    const float side = std::floor((room - (columns - 1) * gap) / float(columns));
    for (int i = 0; i < kDecalKindCount; ++i) {
        if (i % columns) ImGui::SameLine();
        decalTile(editor, DecalKind(i), side);
    }
}

}  // namespace

void uiRoadsPanel(Editor& editor) {
    roadsModeButtons(editor);
    if (editor.roadTool->mode == RoadsMode::Decals) return decalsPanel(editor);
    if (editor.roadTool->mode == RoadsMode::Signs) return uiSignPalette(editor);
    placementSection(*editor.roadTool);
    ui::separatorText("Presets");
    presetFileButtons(editor);
    presetList(editor);
    newRoadSection(editor);
}
