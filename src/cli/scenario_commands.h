#pragma once
// Commands that play a scenario of the map: once, with every set of parameter values, or in search of the critical value. Each
// returns the program's exit code.

#include <string>

struct MapCall;
struct Scenario;

// The map's scenario of that name, else a ready-made one by the id of its kind.
bool pickScenario(const MapCall& call, const std::string& name, Scenario& scenario, std::string* error);

int runScenarioCommand(const MapCall& call);
int variantsCommand(const MapCall& call);
int criticalCommand(const MapCall& call);
