#pragma once

#include <string>
#include <vector>

#include "model/network.h"

// Names matter in exported files only.
enum class CheckFor { Export, Run };

// What is wrong with a scenario, in itself and on its map: one sentence each, none for a sound one.
std::vector<std::string> checkScenario(const Network& map, const Scenario& scenario, CheckFor use = CheckFor::Export);
