#pragma once

#include <string>
#include <vector>

// Scenarios from and for other programs.
struct ScenarioFiles {
    char importPath[512] = "";
    std::vector<std::string> importNotes;
    char scenarioExportPath[512] = "";
    int proposedFor = -1;  // the scenario that the path was proposed for: another one must not replace its file
};
