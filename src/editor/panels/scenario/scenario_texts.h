#pragma once
// How the Scenarios tool words what a scenario holds.

#include <string>

#include "model/scenario.h"

std::string eventSummary(const Scenario& scenario, int event);  // who does what, and when
std::string fmtUnit(ScenarioParam::Unit unit, float value);     // in the country's unit
