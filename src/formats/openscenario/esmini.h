#pragma once
// esmini, an outside program that plays OpenSCENARIO files: does a simulator take what we export?

#include <stop_token>
#include <string>
#include <vector>

struct ProcessResult;

// The player's program: "bin/esmini" in the folder, else the one on the PATH. Empty without either.
std::string findEsmini(const std::string& folder);

// Plays a file in the player's own window. False when it cannot be started.
bool playInEsmini(const std::string& program, const std::string& scenario);

struct EsminiReport {
    bool sound = false;  // played to its end without errors
    int errors = 0, warnings = 0;
    std::vector<std::string> lines;  // what the player complained about, and collisions; equal ones once
};

// Plays a file without a window, as fast as it goes. May be stopped from another thread.
EsminiReport checkInEsmini(const std::string& program, const std::string& scenario, const std::stop_token& stop = {});

// What such a run showed.
EsminiReport esminiReport(const ProcessResult& run);
