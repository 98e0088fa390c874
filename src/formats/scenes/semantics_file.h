#pragma once
// Ground truth for perception: what every lane, marking, sign, barrier and model of a map is, where it stands and how it answers
// light, lidar and radar. One JSON file.

#include <string>

class FileWriter;
struct GeoCache;
struct Network;

// `geo` holds the map's up-to-date geometry. On failure `error`, which may be null, gets one sentence.
bool exportSemantics(const Network& map, const GeoCache& geo, const std::string& path, std::string* error);

// The same as one of several files that are to appear together.
void writeSemantics(const Network& map, const GeoCache& geo, FileWriter& file);
