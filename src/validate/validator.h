#pragma once
// Checks a whole map as a compiler checks a program.

#include <atomic>
#include <string>
#include <vector>

#include "validate/diagnostic.h"

class KnownFindings;
struct GeoCache;
struct Network;

struct ValidationReport {
    std::vector<Diagnostic> findings;  // the worst first
    int errors = 0, warnings = 0, notes = 0;
    bool deep = false;
    double ms = 0;
};

// The geometry must be up to date, as far as `GeoDetail::Paint`. `deep` also reads the map back from its own OpenDRIVE export.
// `simulator` is a key of `simProfiles`, or empty. Once `stop` is set, nobody waits for the report any more, and it ends early.
// `known` makes the next validation of the same map quick.
ValidationReport validateNetwork(const Network& map, const GeoCache& geo, bool deep, const std::string& simulator,
                                 const std::atomic<bool>* stop = nullptr, KnownFindings* known = nullptr);
