#pragma once
// The log, crash reports, and what machine this is.

#include <string>
#include <vector>

namespace diag {

// One line to standard error and, once `init` ran, to the log file. From any thread.
// Name files by their full path: crash reports leave paths out when they are sent, but know no other file names.
[[gnu::format(printf, 1, 2)]] void log(const char* format, ...);

// Opens "Logs/korvantis.log" in the support folder, marks the session as running and reports crashes into "Crashes".
void init(const std::string& supportDir);
void cleanExit();

// Another window of the program uses the same support folder: its autosave is alive, not left over.
bool otherSessionRunning();

std::string logPath();
std::string supportDir();

// Reports that earlier runs left, newest first. A retired one is set aside as handled.
std::vector<std::string> pendingCrashReports();
void retireCrashReport(const std::string& path);

struct Gpu {
    std::string vendor = "?", renderer = "?", version = "?", glsl = "?";
    int major = 0, minor = 0;
};

struct SystemInfo {
    std::string name, version, architecture, processor;
    int threads = 0;
    double memoryGb = 0;
    std::vector<std::string> monitors;
};

// Reads the graphics card and the monitors. Call it on the GUI thread with the context just made current.
void readGraphics();

Gpu gpu();
SystemInfo systemInfo();
std::string describeSystem();  // a line, and one more per monitor

}  // namespace diag
