#include "editor/panels/tools/structure_rows.h"

#include <imgui.h>

#include <cmath>

#include "editor/delete.h"
#include "editor/panels/fields.h"
#include "editor/selection.h"
#include "ui/theme.h"
#include "ui/widgets.h"

bool switchButtons(const char* first, const char* second, bool& onFirst, const char* firstHelp, const char* secondHelp) {
    const float width = (ImGui::GetContentRegionAvail().x - ImGui::GetStyle().ItemSpacing.x) / 2;
    const auto button = [&](const char* label, const char* help, bool on) {
        if (on) {
            for (const ImGuiCol colour : {ImGuiCol_Button, ImGuiCol_ButtonHovered, ImGuiCol_ButtonActive})
                ImGui::PushStyleColor(colour, ui::kAccent);
            ImGui::PushStyleColor(ImGuiCol_Text, ui::kOnAccent);
        }
        const bool clicked = ImGui::Button(label, ImVec2(width, 0));
        if (on) ImGui::PopStyleColor(4);
        if (help) ui::tip(help);
        return clicked && !on;
    };
    const bool was = onFirst;
    if (button(first, firstHelp, was)) onFirst = true;
    ImGui::SameLine();
    if (button(second, secondHelp, !was)) onFirst = false;
    return onFirst != was;
}

void elementButtons(Editor& editor, uint32_t road) {
    if (ImGui::Button("Delete")) return deleteSelection(editor);
    ImGui::SameLine();
    if (ImGui::Button("Select the road")) selectOnly(editor, {SelKind::Road, road, -1});
}

void spanText(float s0, float s1) {
    ImGui::TextWrapped("%.0f m long, from %.1f to %.1f m along the road", std::abs(s1 - s0), std::min(s0, s1), std::max(s0, s1));
}

void coverButton(Editor& editor, const char* label, uint32_t road, float& s0, float& s1) {
    const RoadGeo* geo = editor.geoCache.road(road);
    if (!geo || !ImGui::Button(label)) return;
    edit(editor, [&](Network&) {
        s0 = 0;
        s1 = geo->curve.length;
    });
}

bool selectedRoadButton(const Editor& editor, const char* label, uint32_t& road) {
    const bool onRoad = editor.sel.kind == SelKind::Road || editor.sel.kind == SelKind::CurvePoint;
    road = onRoad && editor.network.road(editor.sel.id) ? editor.sel.id : 0;
    ImGui::BeginDisabled(!road);
    const bool clicked = wideButton(label);
    ImGui::EndDisabled();
    return clicked;
}
