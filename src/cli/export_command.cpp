#include "cli/export_command.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdio>
#include <filesystem>
#include <string>

#include "cli/cli.h"
#include "cli/scenario_commands.h"
#include "formats/lanes/lane_exports.h"
#include "formats/opendrive/opendrive.h"
#include "formats/openscenario/openscenario.h"
#include "formats/scenes/scene_export.h"
#include "formats/scenes/semantics_file.h"
#include "formats/terrain/heightmap_export.h"
#include "geometry/geo_cache.h"
#include "model/catalog.h"
#include "scenario/make_scenario.h"
#include "validate/sim_profiles.h"

namespace {

constexpr int kOutput = 3, kFirstOption = 4;  // in the command line

// One file to write. The functions of the table below print what they wrote, or explain in `error` why they did not.
struct Export {
    const MapCall& call;
    const char* out;

    std::string option(const char* name) const { return flag(call.argc, call.argv, kFirstOption, name, ""); }
    bool has(const char* name) const { return ::has(call.argc, call.argv, kFirstOption, name); }
};

// The number behind the point of a version such as "1.7".
int minorOf(const std::string& version, int fallback) {
    const size_t point = version.find('.');
    if (point == version.npos) return fallback;
    int minor = 0;
    std::from_chars(version.data() + point + 1, version.data() + version.size(), minor);
    return minor;
}

int openDriveMinor(const Export& file) { return minorOf(file.option("--odr-version"), simProfile(file.call.simulator).odrMinor); }

bool writeOpenDrive(const Export& file, std::string& error) {
    const OdrOptions options{openDriveMinor(file), file.call.simulator};
    OdrStats stats;
    if (!exportOpenDrive(file.call.map, file.call.cache, file.out, &error, &stats, options)) return false;
    std::printf(
        "wrote %s: OpenDRIVE 1.%d, %d roads, %d connecting roads, %d junctions, %d signals (reference lines within %.1f cm)\n",
        file.out, stats.minor, stats.roads, stats.connectingRoads, stats.junctions, stats.signals, 100 * stats.maxDeviation);
    return true;
}

// The scenario that the options name, or the map's first one.
bool scenarioForExport(const Export& file, Scenario& scenario, std::string& error) {
    if (file.has("--junction")) {
        for (const ScenarioKind kind :
             {ScenarioKind::RedLight, ScenarioKind::StopSign, ScenarioKind::UnprotectedLeft, ScenarioKind::Roundabout})
            if (makeScenario(kind, file.call.map, file.call.cache, 0, -1, 0, scenario, &error)) return true;
        return false;
    }
    std::string name = file.option("--scenario");
    if (name.empty()) name = file.option("--scenario-name");
    if (file.has("--cut-in")) name = "cut-in";
    const std::vector<Scenario>& stored = file.call.map.scenarios;
    if (name.empty()) name = stored.empty() ? "follow-lead" : stored.front().name;
    return pickScenario(file.call, name, scenario, &error);
}

void printNotes(const FormatStats& stats) {
    for (const std::string& note : stats.notes) std::printf("  note: %s\n", note.c_str());
}

bool writeOpenScenario(const Export& file, std::string& error) {
    Scenario scenario;
    if (!scenarioForExport(file, scenario, error)) return false;
    const int minor = minorOf(file.option("--osc-version"), simProfile(file.call.simulator).oscMinor);
    const OscOptions options{std::clamp(minor, 2, 3), openDriveMinor(file), file.call.simulator};
    if (!exportScenario(file.call.map, file.call.cache, scenario, file.out, &error, options)) return false;
    const std::filesystem::path roads = std::filesystem::path(file.out).replace_extension(".xodr").filename();
    std::printf("wrote %s (+ %s): %s, OpenSCENARIO 1.%d\n", file.out, roads.c_str(), scenario.name.c_str(), options.oscMinor);
    return true;
}

bool writeOpenScenario2(const Export& file, std::string& error) {
    Scenario scenario;
    if (!scenarioForExport(file, scenario, error)) return false;
    FormatStats stats;
    if (!exportOsc2(file.call.map, file.call.cache, scenario, file.out, &error, &stats)) return false;
    std::printf("wrote %s (+ .xodr): %s, OpenSCENARIO 2.0 (draft)\n", file.out, scenario.name.c_str());
    printNotes(stats);
    return true;
}

bool writeLanelet2(const Export& file, std::string& error) {
    FormatStats stats;
    if (!exportLanelet2(file.call.map, file.call.cache, file.out, &error, &stats)) return false;
    std::printf("wrote %s: Lanelet2, %d lanelets (+ %d in junctions), %d traffic lights\n", file.out, stats.lanes,
                stats.junctionLanes, stats.trafficLights);
    printNotes(stats);
    return true;
}

bool writeCommonRoad(const Export& file, std::string& error) {
    Scenario scenario;
    std::string reason;  // without a scenario the road network is written alone
    const bool wanted = !file.call.map.scenarios.empty() || !file.option("--scenario").empty();
    const bool found = wanted && scenarioForExport(file, scenario, reason) && !scenario.actors.empty();
    FormatStats stats;
    if (!exportCommonRoad(file.call.map, file.call.cache, found ? &scenario : nullptr, file.out, &error, &stats)) return false;
    std::printf("wrote %s: CommonRoad 2020a, %d lanelets (+ %d in junctions), %d obstacles\n", file.out, stats.lanes,
                stats.junctionLanes, stats.obstacles);
    if (!reason.empty()) stats.notes.insert(stats.notes.begin(), reason);
    printNotes(stats);
    return true;
}

bool writeSumo(const Export& file, std::string& error) {
    FormatStats stats;
    if (!exportSumo(file.call.map, file.call.cache, file.out, &error, &stats)) return false;
    std::printf("wrote %s (+ .nod.xml, .edg.xml, .con.xml): %d nodes, %d lanes, %d connections; run netconvert -c %s\n", file.out,
                stats.nodes, stats.lanes, stats.junctionLanes, std::filesystem::path(file.out).filename().c_str());
    printNotes(stats);
    return true;
}

bool writeHeightmap(const Export& file, std::string& error) {
    const std::string picture = std::filesystem::path(file.out).replace_extension(".png").string();
    if (!exportHeightmap(file.call.map.terrain, picture, &error)) return false;
    std::printf("wrote heightmap %s (+ .r16, .json)\n", file.out);
    return true;
}

bool writeSemantics(const Export& file, std::string& error) {
    if (!exportSemantics(file.call.map, file.call.cache, file.out, &error)) return false;
    std::printf("wrote %s\n", file.out);
    return true;
}

bool writeScene(const Export& file, std::string& error) {
    const ExportOptions options{.terrain = !file.has("--no-terrain"),
                                .markings = !file.has("--no-markings"),
                                .furniture = !file.has("--no-furniture"),
                                .props = !file.has("--no-props")};
    ExportStats stats;
    if (!exportScene(file.call.map, file.call.cache, catalogRoot(), file.out, options, &error, &stats)) return false;
    std::printf("wrote %s: %d meshes, %d materials, %d textures, %zu vertices, %zu triangles\n", file.out, stats.meshCount,
                stats.materialCount, stats.textureCount, stats.vertexCount, stats.triangleCount);
    return true;
}

struct Format {
    const char* ending;  // the first that fits decides; the last row takes what is left
    GeoDetail detail;
    bool (*write)(const Export& file, std::string& error);
};
constexpr Format kFormats[] = {
    {".xosc", GeoDetail::Paint, writeOpenScenario},
    {".osc", GeoDetail::Paint, writeOpenScenario2},
    {".xodr", GeoDetail::Paint, writeOpenDrive},
    {".osm", GeoDetail::Paint, writeLanelet2},
    {".cr.xml", GeoDetail::Paint, writeCommonRoad},
    {".netccfg", GeoDetail::Paint, writeSumo},
    {".png", GeoDetail::Nothing, writeHeightmap},
    {".r16", GeoDetail::Nothing, writeHeightmap},
    {".semantics.json", GeoDetail::Everything, writeSemantics},
    {"", GeoDetail::Everything, writeScene},
};

const Format& formatOf(const Export& file) {
    std::string name = file.out;
    std::transform(name.begin(), name.end(), name.begin(), [](unsigned char c) { return char(std::tolower(c)); });
    if (name.ends_with(".xml") && file.option("--format") == "commonroad") name = ".cr.xml";
    return *std::find_if(std::begin(kFormats), std::end(kFormats),
                         [&](const Format& format) { return name.ends_with(format.ending); });
}

}  // namespace

int exportCommand(const MapCall& call) {
    const Export file{call, call.argv[kOutput]};
    const std::filesystem::path folder = std::filesystem::path(file.out).parent_path();
    std::error_code ignored;  // the writer cannot open its file then, and says so
    if (!folder.empty()) std::filesystem::create_directories(folder, ignored);

    const Format& format = formatOf(file);
    call.cache.detail = format.detail;
    call.cache.update(call.map);
    std::string error;
    if (format.write(file, error)) return 0;
    std::fprintf(stderr, "export failed: %s\n", error.c_str());
    return 1;
}
