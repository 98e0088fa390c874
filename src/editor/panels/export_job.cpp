#include "editor/panels/export_job.h"

#include <cstdio>
#include <exception>
#include <filesystem>

#include "formats/lanes/lane_exports.h"
#include "formats/opendrive/opendrive.h"
#include "formats/openscenario/openscenario.h"
#include "formats/scenes/scene_export.h"
#include "formats/scenes/semantics_file.h"
#include "formats/terrain/heightmap_export.h"
#include "scenario/make_scenario.h"

namespace {

ExportResult writeOpenDrive(const ExportJobData& job) {
    std::string error;
    OdrStats stats;
    const OdrOptions options{.minor = job.odrMinor, .simulator = job.simulator};
    if (!exportOpenDrive(job.network, job.geometry, job.path, &error, &stats, options)) return {false, error};
    char counts[96];
    std::snprintf(counts, sizeof counts, " (%d roads, %d junctions, %d signals)", stats.roads, stats.junctions, stats.signals);
    return {true, "Exported " + job.path + counts};
}

bool scenarioOf(const ExportJobData& job, Scenario& scenario, std::string& error) {
    const std::vector<Scenario>& stored = job.network.scenarios;
    if (job.scenario >= 0) return makeScenario(ScenarioKind(job.scenario), job.network, job.geometry, 0, -1, 0, scenario, &error);
    scenario = stored.at(stored.size() + job.scenario);
    return true;
}

ExportResult writeOpenScenario(const ExportJobData& job) {
    std::string error;
    Scenario scenario;
    const OscOptions options{job.oscMinor, job.odrMinor, job.simulator};
    if (!scenarioOf(job, scenario, error) || !exportScenario(job.network, job.geometry, scenario, job.path, &error, options))
        return {false, error};
    return {true, "Exported " + job.path + " (+ .xodr)"};
}

ExportResult writeOpenScenario2(const ExportJobData& job) {
    std::string error;
    Scenario scenario;
    FormatStats stats;
    if (!scenarioOf(job, scenario, error) || !exportOsc2(job.network, job.geometry, scenario, job.path, &error, &stats))
        return {false, error};
    return {true, "Exported " + job.path + " (+ .xodr): " + stats.notes.front()};
}

ExportResult lanesWritten(const ExportJobData& job, const FormatStats& stats) {
    char counts[96];
    std::snprintf(counts, sizeof counts, " (%d lanes, %d through junctions)", stats.lanes, stats.junctionLanes);
    return {true, "Exported " + job.path + counts + (stats.notes.empty() ? "" : ": " + stats.notes.front())};
}

ExportResult writeLanelet2(const ExportJobData& job) {
    std::string error;
    FormatStats stats;
    if (!exportLanelet2(job.network, job.geometry, job.path, &error, &stats)) return {false, error};
    return lanesWritten(job, stats);
}

ExportResult writeCommonRoad(const ExportJobData& job) {
    std::string error;
    FormatStats stats;
    Scenario scenario;
    const bool played = !job.network.scenarios.empty();
    if (played && !scenarioOf(job, scenario, error)) return {false, error};
    if (!exportCommonRoad(job.network, job.geometry, played ? &scenario : nullptr, job.path, &error, &stats))
        return {false, error};
    return lanesWritten(job, stats);
}

ExportResult writeSumo(const ExportJobData& job) {
    std::string error;
    FormatStats stats;
    if (!exportSumo(job.network, job.geometry, job.path, &error, &stats)) return {false, error};
    return lanesWritten(job, stats);
}

ExportResult writeScene(const ExportJobData& job) {
    std::string error;
    ExportStats stats;
    if (!exportScene(job.network, job.geometry, job.assetsRoot, job.path, job.options, &error, &stats)) return {false, error};
    char counts[64];
    std::snprintf(counts, sizeof counts, " (%d meshes, %zu triangles)", stats.meshCount, stats.triangleCount);
    return {true, "Exported " + job.path + counts};
}

ExportResult writeHeightmap(const ExportJobData& job) {
    std::string error;
    if (!exportHeightmap(job.network.terrain, job.path, &error)) return {false, error};
    return {true, "Exported heightmap " + job.path};
}

ExportResult writeSemantics(const ExportJobData& job) {
    std::string error;
    if (!exportSemantics(job.network, job.geometry, job.path, &error)) return {false, error};
    return {true, "Exported " + job.path};
}

}  // namespace

const std::vector<ExportFormat>& exportFormats() {
    static const std::vector<ExportFormat> formats = {
        {.menu = "glTF binary (.glb)...",
         .label = "glTF binary (.glb)",
         .extension = ".glb",
         .description = "Y-up, metres. Textures are embedded. Materials and nodes carry semantic classes and sensor properties "
                        "(glTF extras).",
         .scene = true,
         .groundTruth = true,
         .detail = GeoDetail::Everything,
         .write = writeScene},
        {.menu = "glTF (.gltf + .bin)...",
         .label = "glTF (.gltf + .bin)",
         .extension = ".gltf",
         .description = "Y-up, metres. Textures are copied next to the file. Materials and nodes carry semantic classes and "
                        "sensor properties (glTF extras).",
         .scene = true,
         .groundTruth = true,
         .detail = GeoDetail::Everything,
         .write = writeScene},
        {.menu = "Wavefront OBJ (.obj)...",
         .label = "Wavefront OBJ (.obj)",
         .extension = ".obj",
         .description = "Y-up, metres. Textures are copied next to the file.",
         .scene = true,
         .detail = GeoDetail::Everything,
         .write = writeScene},
        {.menu = "Heightmap (16-bit PNG + RAW)...",
         .label = "Heightmap (16-bit PNG + .r16 + .json)",
         .extension = ".png",
         .description = "16-bit greyscale PNG + raw little-endian .r16 (Unity/Unreal) + .json with height range.",
         .suffix = "_heightmap",
         .detail = GeoDetail::Nothing,
         .write = writeHeightmap},
        {.menu = "OpenDRIVE (.xodr)...",
         .label = "OpenDRIVE road network (.xodr)",
         .extension = ".xodr",
         .description = "ASAM OpenDRIVE 1.6: lanes, lane links, junctions with connecting roads, roundabouts, elevation and "
                        "signals (junction controls and placed signs). Opens in CARLA, esmini, RoadRunner and other simulators.",
         .simulator = true,
         .soundNetwork = true,
         .write = writeOpenDrive},
        {.menu = "OpenSCENARIO (.xosc + .xodr)...",
         .label = "OpenSCENARIO scenario (.xosc + .xodr)",
         .extension = ".xosc",
         .description = "ASAM OpenSCENARIO 1.x on real lanes of this map; the road network is written next to it as .xodr, with "
                        "the actor catalogues, the parameter distribution and the criteria. Build and edit scenarios with the "
                        "Scenarios tool.",
         .simulator = true,
         .scenarioVersion = true,
         .soundNetwork = true,
         .scenario = ScenarioUse::Always,
         .write = writeOpenScenario},
        {.menu = "Perception ground truth (.json)...",
         .label = "Perception ground truth (.semantics.json)",
         .extension = ".semantics.json",
         .description = "For perception and sensor simulation: the semantic class table (CARLA tags, Cityscapes colours), sensor "
                        "materials (albedo, 905 nm reflectivity, retroreflectivity, radar class, friction), the georeference, "
                        "lanes, every road marking as an entity (kind, colour, pattern, lane, geometry), signs, traffic lights "
                        "with their signal programs, barriers, objects, terrain and water.",
         .detail = GeoDetail::Everything,
         .write = writeSemantics},
        {.menu = "Lanelet2 (.osm)...",
         .label = "Lanelet2 map (.osm)",
         .extension = ".osm",
         .description = "Lanelet2 (OSM XML): every lane as a lanelet between shared boundaries (their markings as line types), "
                        "lanelets through junctions, speed limits, traffic lights with their stop lines. For Autoware and other "
                        "Lanelet2-based stacks. Positions in latitude / longitude (from the georeference) and local_x / local_y.",
         .soundNetwork = true,
         .write = writeLanelet2},
        {.menu = "CommonRoad (.xml)...",
         .label = "CommonRoad scenario (.cr.xml)",
         .extension = ".cr.xml",
         .description = "CommonRoad 2020a (motion planning benchmarks): lanelets with their neighbours and successors, "
                        "intersections, speed-limit signs, traffic lights with their cycles; the scenario's other actors as "
                        "obstacles (their recorded runs) and the ego's planning problem.",
         .soundNetwork = true,
         .scenario = ScenarioUse::WhereThereAreSome,
         .write = writeCommonRoad},
        {.menu = "SUMO network (.net.xml)...",
         .label = "SUMO network (plain XML + .netccfg)",
         .extension = ".netccfg",
         .description = "SUMO plain XML: nodes, edges (each direction of a road; lanes with their widths, speeds and who may use "
                        "them) and the lane connections through junctions, with a .netccfg: run netconvert -c on it for the "
                        ".net.xml.",
         .soundNetwork = true,
         .write = writeSumo},
        {.menu = "USD scene (.usda)...",
         .label = "USD scene (.usda)",
         .extension = ".usda",
         .description = "Universal Scene Description (ASCII): Y-up, metres; UsdPreviewSurface materials, textures copied next to "
                        "it; models instanced (for Omniverse, Isaac Sim, Blender, Houdini).",
         .scene = true,
         .groundTruth = true,
         .detail = GeoDetail::Everything,
         .write = writeScene},
        {.menu = "OpenSCENARIO 2.0 (.osc)...",
         .label = "OpenSCENARIO 2.0 (.osc + .xodr, draft)",
         .extension = ".osc",
         .description =
             "ASAM OpenSCENARIO DSL 2.0: the scenario's actors, starting positions and speeds, and each event as a wait "
             "on its conditions followed by its action, with the map as OpenDRIVE beside it. A draft: no 2.0 tool has "
             "checked it; the 1.x export is the reference.",
         .soundNetwork = true,
         .scenario = ScenarioUse::Always,
         .write = writeOpenScenario2},
    };
    return formats;
}

ExportResult runExportJob(ExportJobData& job) {
    std::error_code ignored;  // the writer tells what is wrong with the path
    const std::filesystem::path folder = std::filesystem::path(job.path).parent_path();
    if (!folder.empty()) std::filesystem::create_directories(folder, ignored);
    ExportResult result;
    try {
        const ExportFormat& format = exportFormats()[job.format];
        job.geometry.gpu = false;
        job.geometry.detail = format.detail;
        job.geometry.update(job.network);
        result = format.write(job);
    } catch (const std::exception& problem) {
        result = {false, problem.what()};
    }
    if (!result.first) result.second = "Export failed: " + result.second;
    return result;
}
