#pragma once
// Makes the ready-made scenarios: complete, timed for their place on the map, and ready to run.

#include <cstdint>
#include <string>

#include "geometry/geo_cache.h"
#include "model/network.h"
#include "scenario/scenario_kinds.h"

// Starts the ego on a lane. False with one sentence when there is no room for the kind: `scenario` is then of no use.
bool makeScenario(ScenarioKind kind, const Network& map, const GeoCache& geo, uint32_t road, int lane, float s,
                  Scenario& scenario, std::string* error = nullptr);

// On the first lane of the map that the kind fits, long roads first.
bool makeScenarioAnywhere(ScenarioKind kind, const Network& map, const GeoCache& geo, Scenario& scenario,
                          std::string* error = nullptr);
