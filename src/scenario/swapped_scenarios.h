#pragma once
// Scenarios of a map whose traffic moves to the other side of its roads: they should go on to show what they say.

#include <cstdint>
#include <string>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"

// What a scenario was before the swap.
struct ScenarioBeforeSwap {
    bool readyMade = false;  // as it was made; nobody has changed more than its name
    bool renamed = false;
    bool collides = false;
};
std::vector<ScenarioBeforeSwap> scenariosBeforeSwap(const Network& map, const GeoCache& geo);

// Ready-made ones are made anew where they were. Returns the names of those that no longer fit, which stay as they are. `turned`:
// the roads whose traffic comes from the other end now, by id.
std::vector<std::string> refitScenarios(Network& map, const GeoCache& geo, const std::vector<ScenarioBeforeSwap>& before,
                                        const std::vector<uint32_t>& turned);
