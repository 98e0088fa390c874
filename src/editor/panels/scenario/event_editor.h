#pragma once
// The editor of one event, and that of one of its conditions (condition_editor.cpp).

#include "editor/scenario_types.h"

class Editor;

void uiScenarioEvent(Editor& editor, Scenario& scenario, int event, bool& changed);
void uiScenarioCondition(Editor& editor, Scenario& scenario, int event, int condition, bool& changed);
