#pragma once
// The road network lane by lane, for planners and traffic simulators.
//
// `geo` holds the map's up-to-date geometry. A file is written whole or not at all; then `error` gets one sentence. It and
// `stats` may be null.

#include <string>

#include "formats/format_stats.h"

struct GeoCache;
struct Network;
struct Scenario;

// A Lanelet2 map in OpenStreetMap's XML.
bool exportLanelet2(const Network& map, const GeoCache& geo, const std::string& path, std::string* error, FormatStats* stats);

// A CommonRoad 2020a file. The scenario, which may be null, is played once: its ego gives the planning problem, its other
// actors the obstacles.
bool exportCommonRoad(const Network& map, const GeoCache& geo, const Scenario* scenario, const std::string& path,
                      std::string* error, FormatStats* stats);

// SUMO's plain XML: `path` is the configuration with which netconvert builds the network, and nodes, edges and connections
// lie beside it.
bool exportSumo(const Network& map, const GeoCache& geo, const std::string& path, std::string* error, FormatStats* stats);
