#pragma once
// The button after a number that makes it a parameter, the picker of a place, and the editors of events and conditions. `field`
// is as `scenarioField` has it.

#include <string>

#include "editor/scenario_types.h"

class Editor;

bool uiParamField(Editor& editor, Scenario& scenario, const std::string& field, const char* id);
bool scenarioPointPicker(Editor& editor, const char* label, const ScHandle& handle, const ScenarioPoint& point);
void uiScenarioEvent(Editor& editor, Scenario& scenario, int event, bool& changed);
void uiScenarioCondition(Editor& editor, Scenario& scenario, int event, int condition, bool& changed);
