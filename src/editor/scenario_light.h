#pragma once
// The light of a scenario's date, time and weather.

#include "editor/editor.h"

// Puts the weather of the scenario that is edited, driven or replayed into the view, where it is to be shown.
void applyScenarioLight(const Editor& editor, RenderSettings& settings);
