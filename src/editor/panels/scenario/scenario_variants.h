#pragma once
// Runs of one scenario with other values of its parameters.

#include <string>
#include <vector>

#include "scenario/variant_runs.h"

struct VariantSettings {
    int samples = 10, seed = 1;
};

struct Variants {
    std::vector<VariantResult> results;
    std::vector<std::string> columns;  // the parameters' names when they were run
    int selected = -1;
    Scenario scenario;  // as it was run
    int revision = -1;  // of its map
};
