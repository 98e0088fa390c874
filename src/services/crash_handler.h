#pragma once
// Writes a report when the program crashes. Only `diag` uses it.

#include <string>

// The report ends with the last lines of the open log file.
void installCrashHandler(const std::string& reportFile, int logFile);

// What stands at the head of a report: a handler may not ask for it any more.
void setCrashHeader(const std::string& text);
