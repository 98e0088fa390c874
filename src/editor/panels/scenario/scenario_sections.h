#pragma once
// The sections of the Scenarios panel, in their order. Those of the selected scenario set `changed` when they changed it.

#include "editor/editor.h"

void scenarioImport(Editor& editor);
void scenarioSettings(Editor& editor, Scenario& scenario, bool& changed);  // with its outcome
void scenarioActors(Editor& editor, Scenario& scenario, bool& changed);
void scenarioEvents(Editor& editor, Scenario& scenario, bool& changed);
void scenarioCriteria(Editor& editor, Scenario& scenario, bool& changed);
void scenarioParameters(Editor& editor, Scenario& scenario, bool& changed);
void scenarioTraffic(Editor& editor, Scenario& scenario, bool& changed);
void scenarioWeather(Editor& editor, Scenario& scenario, bool& changed);
void scenarioExport(Editor& editor, Scenario& scenario);  // what is wrong with it, and its files
