#pragma once
// Runs of one scenario with other values of its parameters.

#include <string>
#include <vector>

#include "scenario/variant_runs.h"

struct VariantSettings {
    int variantSamples = 10, variantSeed = 1;
};

struct Variants {
    std::vector<VariantResult> variantResults;
    std::vector<std::string> variantColumns;  // the parameters' names when they were run
    int selectedVariant = -1;
};
