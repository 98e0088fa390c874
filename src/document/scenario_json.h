#pragma once

#include <string>

#include "model/scenario.h"

// A scenario as one line of JSON, in the form of the map file: while this text stays the same, so does the scenario's run.
std::string scenarioFingerprint(const Scenario& scenario);
