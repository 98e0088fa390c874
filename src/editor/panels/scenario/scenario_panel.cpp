// The Scenarios tool's panel: the map's scenarios, new ones from templates, and all that the selected one holds.

#include <imgui.h>

#include <string>

#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "editor/panels/scenario/scenario_sections.h"
#include "editor/scenario_lists.h"
#include "editor/tools/scenario_tool.h"
#include "scenario/make_scenario.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

std::string rowText(const Scenario& scenario) {
    std::string tags;
    for (const std::string& tag : scenario.tags) tags += (tags.empty() ? "" : ", ") + tag;
    return tags.empty() ? scenario.name : scenario.name + "   [" + tags + "]";
}

void scenarioList(Editor& editor) {
    ui::separatorText("Scenarios on this map");
    if (editor.network.scenarios.empty()) note("None yet: start from a template below, or import one.");
    for (int i = 0; i < int(editor.network.scenarios.size()); ++i) {
        const std::string text = rowText(editor.network.scenarios[i]);
        needGlyphs(text);
        ImGui::PushID(i);
        // The name may hold "##", which ImGui would cut: the text is drawn over the row.
        const ImVec2 at = ImGui::GetCursorScreenPos();
        if (ImGui::Selectable("##scenario", i == editor.work->scenario->selected)) selectScenario(editor, i);
        ImGui::GetWindowDrawList()->AddText(at, ui::packed(ui::kText), text.c_str());
        ImGui::PopID();
    }
}

void templateRows(ScenarioTool& tool, bool protocols) {
    for (int i = 0; i < kScenarioKindCount; ++i) {
        const ScenarioKindInfo& info = scenarioKindInfo(ScenarioKind(i));
        if (info.ncap != protocols) continue;
        ImGui::PushID(i);
        if (ImGui::Selectable(info.name, tool.templateKind == ScenarioKind(i))) tool.templateKind = ScenarioKind(i);
        if (ImGui::IsItemHovered()) ImGui::SetTooltip("%s\nNeeds: %s", info.description, info.requirement);
        ImGui::PopID();
    }
}

void findPlace(Editor& editor) {
    Scenario scenario;
    std::string error;
    if (!makeScenarioAnywhere(editor.scenarioTool->templateKind, editor.network, editor.geoCache, scenario, &error))
        return editor.toast(error, 5);
    const ScenarioActor& ego = scenario.actors.front();
    if (const RoadGeo* road = editor.geoCache.road(ego.road)) editor.camera.target = road->curve.at(ego.s).pos;
    editor.toast(
        std::string(scenarioKindInfo(editor.scenarioTool->templateKind).name) + " placed on road " + std::to_string(ego.road), 5);
    addScenario(editor, std::move(scenario));
}

void templates(Editor& editor) {
    constexpr float kListHeight = 260;  // px
    ScenarioWork& work = *editor.work->scenario;
    if (!ImGui::CollapsingHeader("New from a template", work.selected < 0 ? ImGuiTreeNodeFlags_DefaultOpen : 0)) return;
    if (ImGui::BeginChild("##tpl", ImVec2(0, kListHeight * ui::dpi()), true)) {
        ImGui::TextDisabled("Situations");
        templateRows(*editor.scenarioTool, false);
        ImGui::Spacing();
        note("Test protocols (the ego is the system under test)");
        templateRows(*editor.scenarioTool, true);
    }
    ImGui::EndChild();
    const ScenarioKindInfo& info = scenarioKindInfo(editor.scenarioTool->templateKind);
    ImGui::TextWrapped("%s", info.description);
    note("Needs %s.", info.requirement);
    if (ImGui::Button(work.placingTemplate ? "Click the ego's lane on the map...###place" : "Place: click the ego's lane###place",
                      ImVec2(-FLT_MIN, 0)))
        work.placingTemplate = !work.placingTemplate;
    if (ImGui::Button("Find a place on the map", ImVec2(-FLT_MIN, 0))) findPlace(editor);
}

void deleteScenario(Editor& editor) {
    const int scenario = editor.work->scenario->selected;
    edit(editor, [&](Network& map) { map.scenarios.erase(map.scenarios.begin() + scenario); });
    selectScenario(editor, -1);
}

}  // namespace

void uiScenarioPanel(Editor& editor) {
    ImGui::TextWrapped(
        "Test situations for simulators: start from a template, shape it on the map, the panel and the timeline, preview it or "
        "drive it, and export OpenSCENARIO.");
    scenarioList(editor);
    scenarioImport(editor);
    templates(editor);
    const ScenarioWork& work = *editor.work->scenario;
    if (work.selected < 0 || work.selected >= int(editor.network.scenarios.size())) return;

    Scenario& scenario = editor.network.scenarios[work.selected];
    bool changed = false;
    scenarioSettings(editor, scenario, changed);
    scenarioActors(editor, scenario, changed);
    scenarioEvents(editor, scenario, changed);
    scenarioCriteria(editor, scenario, changed);
    scenarioParameters(editor, scenario, changed);
    scenarioTraffic(editor, scenario, changed);
    scenarioWeather(editor, scenario, changed);
    scenarioExport(editor, scenario);
    if (changed) editor.dirty = true;
    ImGui::Spacing();
    if (ImGui::Button("Delete this scenario", ImVec2(-FLT_MIN, 0))) deleteScenario(editor);
}
