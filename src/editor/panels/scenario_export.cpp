// What keeps the selected scenario from being used, as it would be exported.

#include "editor/panels/fields.h"
#include "editor/panels/scenario_sections.h"
#include "scenario/scenario_check.h"
#include "ui/theme.h"

void scenarioExport(Editor& editor, Scenario& scenario) {
    ImGui::PushStyleColor(ImGuiCol_Text, ui::kBad);
    for (const std::string& problem : checkScenario(editor.network, scenario)) ImGui::TextWrapped("%s", problem.c_str());
    ImGui::PopStyleColor();
}
