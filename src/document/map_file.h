#pragma once
// Maps on disk and as text. A failed call explains itself in `error` (which may be null) and changes nothing: neither the
// file that stood there nor the map that was to be filled.

#include <string>

#include "model/network.h"

bool saveNetwork(const Network& map, const std::string& path, std::string* error);
bool loadNetwork(Network& map, const std::string& path, std::string* error);

// The same document as text: `indent` -1 is compact, from 0 on it has one line per value. Without the terrain's height and
// water arrays it is small enough for comparisons and the clipboard.
std::string networkToString(const Network& map, int indent, bool withTerrainArrays);
bool networkFromString(Network& map, const std::string& text, std::string* error);
