#include "editor/panels/tools/preset_row.h"

#include <imgui.h>

#include <algorithm>

#include "editor/country.h"
#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "editor/panels/tools/lane_colours.h"
#include "editor/tools/road_tool.h"
#include "model/country.h"
#include "ui/fonts.h"
#include "ui/theme.h"

namespace {

constexpr float kSectionLeft = 160, kButtonRoom = 24;  // px
constexpr int kOwnIds = 1000;                          // so that they never meet those of built-in presets

// The lanes side by side, as wide as they are.
void drawSection(const Profile& profile, const ImVec2& from, const ImVec2& to) {
    ImDrawList* list = ImGui::GetWindowDrawList();
    const float scale = (to.x - from.x) / std::max(profile.width(), 0.1f);
    const auto mark = [&](size_t boundary, float x) {
        const Marking marking = boundary < profile.marks.size() ? profile.marks[boundary] : Marking::None;
        if (marking != Marking::None) list->AddLine(ImVec2(x, from.y), ImVec2(x, to.y), paintColour(marking));
    };
    float x = from.x;
    for (const Lane& lane : profile.lanes) {
        const float right = x + lane.width * scale;
        list->AddRectFilled(ImVec2(x, from.y), ImVec2(right, to.y), laneColour(lane.type));
        x = right;
    }
    x = from.x;
    for (size_t i = 0; i <= profile.lanes.size(); ++i) {
        mark(i, std::min(x, to.x - 1));
        if (i < profile.lanes.size()) x += profile.lanes[i].width * scale;
    }
}

// Widths and colours stay as the user chose them. The presets go along into maps of other countries, where traffic may keep to
// the other side.
Profile ownPreset(Profile preset, const std::string& country) {
    if (keepsLeft(preset) == !countryProfile(country).drivesLeft) swapSides(preset);
    return preset;
}

}  // namespace

bool presetRow(Editor& editor, const Profile& preset, int index, bool own) {
    ImGui::PushID(index + (own ? kOwnIds : 0));
    needGlyphs(preset.name);
    const Profile drawn =
        own ? ownPreset(preset, editor.network.country) : adaptProfile(preset, countryProfile(editor.network.country));
    RoadTool& tool = *editor.roadTool;
    const bool chosen = tool.drawProfile.name == preset.name && tool.drawProfile.sameLayout(drawn);
    const float left = ImGui::GetCursorPosX(), scale = ui::dpi();
    const float width = ImGui::GetContentRegionAvail().x - (own ? kButtonRoom * scale : 0);
    // The row shows the name; the cross-section is drawn over it below.
    if (ImGui::Selectable((preset.name + "##preset").c_str(), chosen, 0, ImVec2(width, 0))) tool.drawProfile = drawn;

    ImGui::SameLine(left + kSectionLeft * scale, 0);
    const ImVec2 size(std::max(1.f, width - kSectionLeft * scale), ImGui::GetTextLineHeight());
    const ImVec2 from = ImGui::GetCursorScreenPos();
    drawSection(drawn, from, ImVec2(from.x + size.x, from.y + size.y));
    ImGui::Dummy(size);

    bool removed = false;
    if (own) {
        ImGui::SameLine();
        removed = firstClick(smallButton("x"));
    }
    ImGui::PopID();
    if (!removed) return false;
    editor.network.library.erase(editor.network.library.begin() + index);
    return editor.dirty = true;
}
