#pragma once
// The simulators that a map can be made for, and what each expects.

#include <string>
#include <string_view>
#include <vector>

#include "validate/diagnostic.h"

struct GeoCache;
struct Network;

struct SimProfile {
    const char* id;
    const char* label;
    const char* description;
    int odrMinor;  // OpenDRIVE 1.x
    int oscMinor;  // OpenSCENARIO 1.x
};

const std::vector<SimProfile>& simProfiles();
const SimProfile& simProfile(std::string_view id);  // the first, for any simulator, when the id is unknown

void simulatorChecks(const Network& map, const GeoCache& geo, const std::string& id, std::vector<Diagnostic>& findings);
