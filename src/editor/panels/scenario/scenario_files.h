#pragma once
// Scenarios from and for other programs.

#include <future>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "formats/openscenario/esmini.h"

// A run in the outside player, which goes on in the background. It ends with the map whose scenario it plays.
struct EsminiCheck {
    std::stop_source stop;
    std::future<EsminiReport> running;
    std::optional<EsminiReport> report;  // of the last one
    std::string undriven;                // who is driven from outside, and stands still there

    ~EsminiCheck() { stop.request_stop(); }
};

struct ScenarioFiles {
    std::string importPath;
    std::vector<std::string> importNotes;
    std::string exportPath;
    std::string proposed;  // the path that was proposed last; the user may have typed another
    EsminiCheck check;
};
