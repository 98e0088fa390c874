#pragma once
// The commands that work on a map without a window.

#include <string>

struct GeoCache;
struct Network;

// Whether the program's first argument names such a command.
bool isCliCommand(const std::string& argument);

// Runs the command argv[1]. Returns the exit code: 0 done, 1 failed, 2 usage.
int runCli(int argc, char** argv, const std::string& root);

// Reads a map and builds its geometry. Complains on standard error.
bool loadMap(const char* path, Network& map, GeoCache& cache);

// Options, looked for from argv[first] on: the value after `name`, and whether `name` is there.
std::string flag(int argc, char** argv, int first, const char* name, const char* fallback);
bool has(int argc, char** argv, int first, const char* name);
