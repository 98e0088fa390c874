#pragma once
// The light of a scenario's date, time and weather.

#include "editor/editor.h"

struct SunPlace {
    double azimuth = 0, elevation = 0;  // degrees, clockwise from north and above the horizon
};
SunPlace scenarioSun(const Network& map, const ScenarioEnvironment& weather);

// Puts the selected scenario's weather into the view, where it is to be shown.
void applyScenarioLight(const Editor& editor, RenderSettings& settings);
