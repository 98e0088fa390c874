// The findings of the last validation, as marks on the map.

#include <imgui.h>

#include <glm/geometric.hpp>
#include <string>

#include "editor/editor.h"
#include "editor/overlay/callouts.h"
#include "editor/overlay/map_overlay.h"
#include "editor/panels/windows/validation.h"
#include "ui/icons.h"
#include "ui/theme.h"

namespace {

constexpr float kReach = 11;  // px, of the pointer

void drawHoverLabel(ImDrawList* list, const ImVec2& at, const Diagnostic& finding) {
    const float unit = ui::dpi(), wrap = 320 * unit;
    const ImVec2 text(at.x + 18 * unit, at.y - 10 * unit);
    const ImVec2 size = ImGui::CalcTextSize(finding.message.c_str(), nullptr, false, wrap);
    list->AddRectFilled(ImVec2(text.x - 6 * unit, text.y - 4 * unit),
                        ImVec2(text.x + size.x + 6 * unit, text.y + size.y + 4 * unit), IM_COL32(12, 12, 14, 220), 4 * unit);
    list->AddText(ImGui::GetFont(), ImGui::GetFontSize(), text, ui::severityColour(int(finding.severity)),
                  finding.message.c_str(), nullptr, wrap);
}

}  // namespace

void overlayValidation(Editor& editor, ImDrawList* list) {
    Callouts& callouts = *editor.work->callouts;
    callouts.markers.clear();
    if (!editor.validationWindow->open) return;
    const float unit = ui::dpi();
    const MapFindings& findings = *editor.work->findings;
    for (int i = 0; i < int(findings.list.size()); ++i) {
        const Diagnostic& finding = findings.list[i];
        glm::vec2 px;
        if (finding.target == Diagnostic::Target::None && finding.pos == glm::vec3(0)) continue;
        if (!editor.project(finding.pos, px) || px.x < 0 || px.y < 0 || px.x > editor.viewportSize.x ||
            px.y > editor.viewportSize.y)
            continue;

        const int severity = int(finding.severity);
        const ImU32 colour = ui::severityColour(severity);
        const std::string key = "diag" + std::to_string(i) + finding.code;
        callouts.markers.emplace_back(key, px);
        const bool open = key == callouts.expanded;
        const bool hovered = i == findings.hovered || (!editor.mouseOverUi && glm::distance(px, editor.mousePos) < kReach * unit);
        const float radius = ((finding.severity == Severity::Note ? 4 : 6.5f) + (open || hovered ? 3 : 0)) * unit;

        const ImVec2 at(px.x, px.y);
        list->AddCircleFilled(at, radius + 1.5f * unit, IM_COL32(12, 12, 14, 200));
        ui::drawSeverityMark(list, at, radius, severity, open || hovered ? 1 : 0.9f);
        if (open || hovered) list->AddCircle(at, radius + 14 * unit, colour, 0, 2.5f * unit);
        if (open)
            addCallout(editor, {.key = key,
                                .anchor = px,
                                .severity = severity,
                                .text = finding.message,
                                .fixes = finding.fixes,
                                .expanded = true});
        else if (hovered)
            drawHoverLabel(list, at, finding);
        if (!open && !finding.fixes.empty())
            ui::drawIcon(list, ui::Icon::Wrench, ImVec2(at.x + radius + 6 * unit, at.y - 4 * unit - radius), 9 * unit, colour,
                         1.4f * unit);
    }
}
