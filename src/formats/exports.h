#pragma once
// Every file that the program writes for others, behind one table. The window and the command line find a row, hand over what it
// needs, and word the report in their own way.

#include <string>
#include <vector>

#include "formats/export_options.h"
#include "formats/format_stats.h"
#include "formats/opendrive/odr_export.h"
#include "formats/scenes/scene_export.h"
#include "geometry/geo_cache.h"

struct Network;
struct Scenario;

enum class ExportKind { OpenScenario, OpenScenario2, OpenDrive, Lanelet2, CommonRoad, Sumo, Heightmap, GroundTruth, Scene };

// Whether a format takes a scenario along.
enum class ScenarioUse { None, WhereThereAreSome, Always };

struct ExportRequest {
    const Network& map;
    const GeoCache& geometry;  // up to date, with the format's `detail`
    std::string path;
    std::string assets = {};             // folder of the models and their textures
    std::string simulator = {};          // key of the target; files differ only by the versions that it reads, in `options`
    const Scenario* scenario = nullptr;  // may only be null where the exporter's `scenario` is not `Always`
    ExportOptions options = {};
};

// What was written. Each format fills what it knows of.
struct ExportReport {
    std::string error;               // one sentence; empty when the file was written
    std::vector<std::string> notes;  // one sentence for each thing that was simplified or left out
    OdrStats roads;
    FormatStats lanes;
    ExportStats scene;
};

struct Exporter {
    ExportKind kind;
    const char* ending;  // of the file's name
    GeoDetail detail;
    ScenarioUse scenario;
    bool (*write)(const ExportRequest& request, ExportReport& report);
};

// By the path's ending, whatever its case. Scenes take what nothing else does, and refuse endings that they don't know.
const Exporter& exporterFor(const std::string& path);

// Whether a scenario goes along with this map. Who names one gets it, where the format has room for it.
bool takesScenario(const Exporter& exporter, const Network& map, bool named = false);

// Makes the file's folder, too, if there is something to write.
ExportReport runExport(const Exporter& exporter, const ExportRequest& request);
