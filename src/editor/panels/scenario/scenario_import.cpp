#include <imgui.h>

#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "editor/panels/scenario/scenario_files.h"
#include "editor/panels/scenario/scenario_sections.h"
#include "editor/scenario_lists.h"
#include "formats/openscenario/osc_import.h"
#include "ui/fonts.h"
#include "ui/text_field.h"
#include "ui/widgets.h"

namespace {

void importOntoMap(Editor& editor, ScenarioFiles& files) {
    Scenario scenario;
    std::string error;
    files.importNotes.clear();
    if (!importScenario(editor.network, editor.geoCache, files.importPath, scenario, &files.importNotes, &error))
        return editor.toast("Import failed: " + error, 5);
    editor.toast("Imported " + scenario.name + (files.importNotes.empty() ? "" : " (with notes: see the panel)"), 5);
    addScenario(editor, std::move(scenario));
}

}  // namespace

void scenarioImport(Editor& editor) {
    if (!ImGui::CollapsingHeader("Import OpenSCENARIO")) return;
    ScenarioFiles& files = *editor.work->scenarioFiles;
    needGlyphs(files.importPath);
    ImGui::SetNextItemWidth(-FLT_MIN);
    ui::textFieldWithHint("##import", "path to a .xosc", &files.importPath);
    if (ImGui::Button("Import onto this map", ImVec2(-FLT_MIN, 0))) importOntoMap(editor, files);
    note("Positions are found through the OpenDRIVE it names, on this map's nearest lanes.");
    for (const std::string& text : files.importNotes) {
        needGlyphs(text);
        ui::bullet("%s", text.c_str());
    }
}
