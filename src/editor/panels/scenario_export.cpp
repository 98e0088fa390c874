// What keeps the selected scenario from being used, and its way out as OpenSCENARIO.

#include <cstdio>
#include <filesystem>

#include "editor/panels/fields.h"
#include "editor/panels/scenario_files.h"
#include "editor/panels/scenario_sections.h"
#include "editor/panels/scenario_variants.h"
#include "editor/panels/validation.h"
#include "editor/tools/scenario_tool.h"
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
    std::snprintf(editor.work->scenarioFiles->scenarioExportPath, sizeof editor.work->scenarioFiles->scenarioExportPath,
                  "%s/%s_%s.xosc", editor.exportsDir.c_str(), map.c_str(), name.c_str());
}

void exportScenarioFiles(Editor& editor, const Scenario& scenario) {
    telemetry::count("export.xosc-scenarios-panel");
    if (editor.work->findings->validatedRevision != editor.revision || editor.work->findings->revalidate)
        runValidation(editor, false);
    const std::string path = editor.work->scenarioFiles->scenarioExportPath;
    std::string error;
    if (!exportScenario(editor.network, editor.geoCache, scenario, path, &error))
        return editor.toast("Export failed: " + error, 6);
    const int errors = editor.work->findings->errorCount;
    editor.toast("Exported " + path +
                     (errors > 0 ? "  (the network has " + std::to_string(errors) + " validation errors)" : std::string()),
                 6);
}

void exportEveryVariant(Editor& editor, const Scenario& scenario) {
    const fs::path path = editor.work->scenarioFiles->scenarioExportPath;
    const std::string folder = (path.parent_path() / (path.stem().string() + "_variants")).string();
    int count = 0;
    std::string error;
    const bool done = exportVariants(editor.network, editor.geoCache, scenario, folder, editor.variantSettings->variantSamples,
                                     uint32_t(editor.variantSettings->variantSeed), &count, &error);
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
    if (!editor.work->scenarioFiles->scenarioExportPath[0] || ImGui::IsWindowAppearing() ||
        proposedFor != editor.work->scenario->selectedScenario)
        proposePath(editor, scenario);
    proposedFor = editor.work->scenario->selectedScenario;
    needGlyphs(editor.work->scenarioFiles->scenarioExportPath);
    ImGui::SetNextItemWidth(-FLT_MIN);
    ImGui::InputText("##scpath", editor.work->scenarioFiles->scenarioExportPath,
                     sizeof editor.work->scenarioFiles->scenarioExportPath);

    ImGui::BeginDisabled(!problems.empty());
    if (ImGui::Button("Export OpenSCENARIO", ImVec2(-FLT_MIN, 0))) exportScenarioFiles(editor, scenario);
    ui::tip(
        "The .xosc and the map (.xodr) beside it, the actor catalogues, the parameter distribution (_variants.xosc) and the "
        "criteria (.criteria.json).");
    if (!scenario.params.empty() && ImGui::Button("Export every variant as its own scenario", ImVec2(-FLT_MIN, 0)))
        exportEveryVariant(editor, scenario);
    ImGui::EndDisabled();
}
