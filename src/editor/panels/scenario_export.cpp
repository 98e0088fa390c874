// What keeps the selected scenario from being used, and its way out as OpenSCENARIO.

#include <cstdio>
#include <filesystem>

#include "editor/panels/fields.h"
#include "editor/panels/scenario_sections.h"
#include "formats/names.h"
#include "formats/openscenario/openscenario.h"
#include "scenario/scenario_check.h"
#include "services/telemetry.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

namespace fs = std::filesystem;

void proposePath(Editor& editor, const Scenario& scenario) {
    const std::string map = editor.mapPath.empty() ? "untitled" : stemOf(editor.mapPath);
    std::string name = scenario.name;
    for (char& c : name)
        if (!((c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'))) c = '_';
    std::snprintf(editor.scenarioExportPath, sizeof editor.scenarioExportPath, "%s/%s_%s.xosc", editor.exportsDir.c_str(),
                  map.c_str(), name.c_str());
}

void exportScenarioFiles(Editor& editor, const Scenario& scenario) {
    telemetry::count("export.xosc-scenarios-panel");
    if (editor.validatedRevision != editor.revision || editor.revalidate) editor.runValidation(false);
    const std::string path = editor.scenarioExportPath;
    std::string error;
    if (!exportScenario(editor.network, editor.geoCache, scenario, path, &error))
        return editor.toast("Export failed: " + error, 6);
    const int errors = editor.errorCount;
    editor.toast("Exported " + path +
                     (errors > 0 ? "  (the network has " + std::to_string(errors) + " validation errors)" : std::string()),
                 6);
}

void exportEveryVariant(Editor& editor, const Scenario& scenario) {
    const fs::path path = editor.scenarioExportPath;
    const std::string folder = (path.parent_path() / (path.stem().string() + "_variants")).string();
    int count = 0;
    std::string error;
    const bool done = exportVariants(editor.network, editor.geoCache, scenario, folder, editor.variantSamples,
                                     uint32_t(editor.variantSeed), &count, &error);
    editor.toast(done ? "Exported " + std::to_string(count) + " variants to " + folder : "Export failed: " + error, 6);
}

}  // namespace

void scenarioExport(Editor& editor, Scenario& scenario) {
    const std::vector<std::string> problems = checkScenario(editor.network, scenario);
    ImGui::PushStyleColor(ImGuiCol_Text, ui::kBad);
    for (const std::string& problem : problems) ImGui::TextWrapped("%s", problem.c_str());
    ImGui::PopStyleColor();
    if (!ImGui::CollapsingHeader("Export", ImGuiTreeNodeFlags_DefaultOpen)) return;

    static int proposedFor = -1;  // another scenario must not replace the file of this one
    if (!editor.scenarioExportPath[0] || ImGui::IsWindowAppearing() || proposedFor != editor.selectedScenario)
        proposePath(editor, scenario);
    proposedFor = editor.selectedScenario;
    needGlyphs(editor.scenarioExportPath);
    ImGui::SetNextItemWidth(-FLT_MIN);
    ImGui::InputText("##scpath", editor.scenarioExportPath, sizeof editor.scenarioExportPath);

    ImGui::BeginDisabled(!problems.empty());
    if (ImGui::Button("Export OpenSCENARIO", ImVec2(-FLT_MIN, 0))) exportScenarioFiles(editor, scenario);
    ui::tip(
        "The .xosc and the map (.xodr) beside it, the actor catalogues, the parameter distribution (_variants.xosc) and the "
        "criteria (.criteria.json).");
    if (!scenario.params.empty() && ImGui::Button("Export every variant as its own scenario", ImVec2(-FLT_MIN, 0)))
        exportEveryVariant(editor, scenario);
    ImGui::EndDisabled();
}
