// Scenarios go stale when the map under them is edited.

#include "scenario/scenario_check.h"
#include "validate/checks.h"

void checkScenarios(const Network& map, Findings& findings) {
    for (size_t i = 0; i < map.scenarios.size(); ++i)
        for (const std::string& problem : checkScenario(map, map.scenarios[i]))
            offerScenario(
                report(findings, Severity::Warning, "scenario", "Scenario \"" + map.scenarios[i].name + "\": " + problem), i);
}
