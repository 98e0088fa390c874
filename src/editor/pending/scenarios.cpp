// Not there yet.

#include "editor/panels/scenario_sections.h"
#include "editor/panels/scenario_texts.h"

void scenarioSettings(Editor&, Scenario&, bool&) {}
void scenarioEvents(Editor&, Scenario&, bool&) {}
void scenarioCriteria(Editor&, Scenario&, bool&) {}
void scenarioParameters(Editor&, Scenario&, bool&) {}
void scenarioExport(Editor&, Scenario&) {}
bool Editor::uiParamField(Scenario&, const std::string&, const char*) { return {}; }
bool Editor::scenarioPointPicker(const char*, const ScHandle&, const ScenarioPoint&) { return {}; }
void Editor::uiScenarioEvent(Scenario&, int, bool&) {}
void Editor::uiScenarioCondition(Scenario&, int, int, bool&) {}
void Editor::uiCriticalCase(Scenario&, bool&) {}
std::string eventSummary(const Scenario&, int) { return {}; }
std::string fmtUnit(ScenarioParam::Unit, float) { return {}; }
