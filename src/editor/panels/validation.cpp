// The validation window: what is wrong with the map, each with a way there and its fixes.

#include <imgui.h>

#include <algorithm>
#include <cstdio>

#include "editor/editor.h"
#include "editor/panels/validation_due.h"
#include "services/app_context.h"
#include "ui/fonts.h"
#include "ui/icons.h"
#include "ui/theme.h"
#include "ui/widgets.h"
#include "validate/validator.h"

namespace {

constexpr double kQuiet = 0.6;                  // s between automatic checks...
constexpr double kPatience = 10;                // ...or so many times what a check takes, lest a city's checks fill the time
constexpr float kNearest = 25, kFarthest = 90;  // m from which a finding is looked at

void count(int number, const char* noun, const ImVec4& colour) {
    ImGui::SameLine(0, 4 * ui::dpi());
    ImGui::TextColored(colour, "%d %s%s", number, noun, number == 1 ? "" : "s");
}

void header(Editor& editor) {
    const auto shown = [](int number, Severity severity) {
        return number ? ImGui::ColorConvertU32ToFloat4(ui::severityColour(int(severity))) : ui::kTextDim;
    };
    ui::text(uiFonts().bold, 0, ui::kText, "Network validation");
    count(editor.errorCount, "error", shown(editor.errorCount, Severity::Error));
    for (const auto& [number, noun, colour] :
         {std::tuple(editor.warningCount, "warning", shown(editor.warningCount, Severity::Warning)),
          std::tuple(editor.noteCount, "note", ui::kTextDim)}) {
        ImGui::SameLine(0, 4 * ui::dpi());
        ImGui::TextDisabled("·");
        count(number, noun, colour);
    }

    if (ImGui::Button("Check again")) editor.runValidation(false);
    ImGui::SameLine();
    if (ImGui::Button("Deep check (OpenDRIVE)")) editor.runValidation(true);
    ui::tip(
        "Also exports the map to OpenDRIVE and reads it back the way a simulator would:\n"
        "gaps between linked roads, lane links, lane widths, reference-line fit.");
    ImGui::SameLine();
    ImGui::Checkbox("Live", &editor.liveValidation);
    ImGui::TextDisabled("%s check, %.0f ms. Build > Validate > Fix > Export > Simulate.",
                        editor.deepValidation ? "Deep" : "Model", editor.validationMs);
    ImGui::Separator();
}

std::string findingKey(const Editor& editor, int i) { return "diag" + std::to_string(i) + editor.findings[i].code; }

// One row with its fixes. Returns whether a fix was made.
bool findingRow(Editor& editor, int i) {
    const Diagnostic& finding = editor.findings[i];
    const float unit = ui::dpi(), indent = 18 * unit;
    const float width = std::max(1.f, ImGui::GetContentRegionAvail().x - indent);
    const float text = ImGui::CalcTextSize(finding.message.c_str(), nullptr, false, width).y;
    const ImVec2 at = ImGui::GetCursorScreenPos();

    if (ImGui::Selectable("##d", false, 0, ImVec2(0, text + 18 * unit))) {
        editor.goTo(finding);
        editor.expandedCallout = findingKey(editor, i);
    }
    if (ImGui::IsItemHovered()) {
        editor.hoveredFinding = i;
        ImGui::SetTooltip("Click to go there (%s)", finding.code.c_str());
    }
    ImDrawList* list = ImGui::GetWindowDrawList();
    ui::drawSeverityMark(list, ImVec2(at.x + 7 * unit, at.y + 9 * unit), 4.5f * unit, int(finding.severity), 1);
    list->AddText(ImGui::GetFont(), ImGui::GetFontSize(), ImVec2(at.x + indent, at.y + 2 * unit), ui::packed(ui::kText),
                  finding.message.c_str(), nullptr, width);
    list->AddText(ImGui::GetFont(), 0.85f * ImGui::GetFontSize(), ImVec2(at.x + indent, at.y + text + 3 * unit),
                  ImGui::GetColorU32(ImGuiCol_TextDisabled), finding.code.c_str());

    const std::vector<DiagFix> fixes = finding.fixes;  // a fix may replace the findings
    bool fixed = false;
    ImGui::Indent(indent);
    for (size_t k = 0; k < fixes.size() && !fixed; ++k) {
        if (k > 0) ui::sameLineIfFits(fixes[k].label.c_str(), true);  // with a picture, as wide as a tick box
        fixed = editor.fixButton(fixes[k], ("fx" + std::to_string(k)).c_str(), false);
    }
    ImGui::Unindent(indent);
    return fixed;
}

void findingList(Editor& editor) {
    if (editor.findings.empty()) ImGui::TextColored(ImVec4(0.5f, 0.9f, 0.55f, 1), "No problems found.");
    const char* const headings[] = {"Errors", "Warnings", "Notes"};
    for (int severity = 0; severity < 3; ++severity) {
        const int number = severity == 0 ? editor.errorCount : severity == 1 ? editor.warningCount : editor.noteCount;
        if (!number) continue;
        const std::string title =
            std::string(headings[severity]) + " (" + std::to_string(number) + ")###sev" + std::to_string(severity);
        ImGui::PushStyleColor(ImGuiCol_Text, ui::severityColour(severity));
        const bool open = ImGui::CollapsingHeader(title.c_str(), severity < 2 ? ImGuiTreeNodeFlags_DefaultOpen : 0);
        ImGui::PopStyleColor();
        if (!open) continue;
        for (int i = 0; i < int(editor.findings.size()); ++i) {
            if (int(editor.findings[i].severity) != severity) continue;
            ImGui::PushID(i);
            const bool fixed = findingRow(editor, i);
            ImGui::PopID();
            if (!fixed) continue;
            editor.runValidation(false);
            break;
        }
    }
}

}  // namespace

bool validationDue(const Editor& editor, double quiet) {
    if (!editor.liveValidation || editor.validatedRevision == editor.revision) return false;
    const double rest = std::max(quiet, kPatience * editor.validationMs / 1000);
    return ImGui::GetTime() - editor.validationTime > rest && !ImGui::IsMouseDown(0) && !editor.drawing;
}

void Editor::runValidation(bool deep) {
    if (geoCache.dirty()) refreshGeometry();
    const ValidationReport report = validateNetwork(network, geoCache, deep, app ? app->settings.simulator : "");
    findings = report.findings;
    errorCount = report.errors;
    warningCount = report.warnings;
    noteCount = report.notes;
    deepValidation = report.deep;
    validationMs = report.ms;
    validatedRevision = revision;
    validationTime = ImGui::GetTime();
    revalidate = false;
}

void Editor::uiValidation() {
    if (!showValidation) return;
    if (revalidate || validationDue(*this, kQuiet)) runValidation(false);

    const ImVec2 size(460 * ui::dpi(), 520 * ui::dpi());
    ImGui::SetNextWindowSize(size, ImGuiCond_FirstUseEver);
    ImGui::SetNextWindowPos(ImVec2((viewportSize.x - size.x) / 2, (viewportSize.y - size.y) / 2), ImGuiCond_FirstUseEver);
    hoveredFinding = -1;
    if (ui::beginFloating("Validation", &showValidation)) {
        header(*this);
        ImGui::BeginChild("##diag");
        findingList(*this);
        ImGui::EndChild();
    }
    ImGui::End();
}

void Editor::goTo(const Diagnostic& finding) {
    using Target = Diagnostic::Target;
    const uint32_t id = finding.id;
    switch (finding.target) {
        case Target::Road:
            if (network.road(id)) sel = {SelKind::Road, id};
            break;
        case Target::Node:
            if (!network.node(id)) break;
            sel = {SelKind::Node, id};
            if (tool == Tool::Traffic) trafficJunctions = {id};
            break;
        case Target::Lane:
            if (network.road(id)) sel = {SelKind::Lane, id, finding.sub};
            break;
        case Target::Tunnel:
            if (network.tunnel(id)) sel = {SelKind::Tunnel, id};
            break;
        case Target::Barrier:
            if (network.barrier(id)) sel = {SelKind::Barrier, id};
            break;
        case Target::Pier:
            if (network.pier(id)) sel = {SelKind::Pier, id};
            break;
        case Target::None:
            if (finding.pos != glm::vec3(0)) break;
            selectedPoints.clear();
            return;
    }
    selectedPoints.clear();
    camera.target = finding.pos;
    camera.distance = std::clamp(camera.distance, kNearest, kFarthest);
    if (mode == EditorMode::Project) mode = EditorMode::Edit;
}
