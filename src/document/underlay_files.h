#pragma once
// Where the files of a map's underlays are found, also after the map was moved together with them.

#include <string>

struct Network;

std::string findUnderlayFile(const std::string& stored, const std::string& mapPath);  // at its stored path, else beside the map
// Stores where the underlays are found, so that the map can move without them. True when a path changed.
bool relinkUnderlays(Network& map, const std::string& mapPath);
// The names of those that are nowhere, separated by commas.
std::string missingUnderlays(const Network& map, const std::string& mapPath);
