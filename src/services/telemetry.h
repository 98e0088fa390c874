#pragma once
// Usage statistics, crash uploads and the update check: nothing happens without the address of a service in the settings, nor in
// hidden, scripted or dialog-free runs.

#include <functional>
#include <string>

struct Settings;

namespace telemetry {

struct Update {
    std::string version, url, notes;
};

// Sends what earlier runs left and asks for the latest version, in the background.
void start(const Settings& settings, const std::string& supportDir);

// The address that all this talks to, without a "/" at its end. Empty while the online features are off.
std::string service();

void count(const std::string& name, int n = 1);
void frame(double seconds);

// What the next upload would send, as JSON.
std::string pendingPreview();

// Keeps this run's numbers for the next start to send: closing the program never waits for the network.
void flush();

Update latestVersion();
bool newerThanThis(const std::string& version);

// Reads the report at once, so it may be moved right after the call. `done` hears whether it arrived.
void sendCrashReport(const std::string& path, std::function<void(bool)> done);

}  // namespace telemetry
