#include "editor/panels/export_job.h"

#include <cstdio>
#include <exception>
#include <filesystem>

#include "formats/opendrive/opendrive.h"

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

}  // namespace

const std::vector<ExportFormat>& exportFormats() {
    static const std::vector<ExportFormat> formats = {
        {.menu = "OpenDRIVE (.xodr)...",
         .label = "OpenDRIVE road network (.xodr)",
         .extension = ".xodr",
         .description = "ASAM OpenDRIVE 1.6: lanes, lane links, junctions with connecting roads, roundabouts, elevation and "
                        "signals (junction controls and placed signs). Opens in CARLA, esmini, RoadRunner and other simulators.",
         .simulator = true,
         .soundNetwork = true,
         .write = writeOpenDrive},
    };
    return formats;
}

ExportResult runExportJob(ExportJobData& job) {
    std::error_code ignored;  // the writer tells what is wrong with the path
    const std::filesystem::path folder = std::filesystem::path(job.path).parent_path();
    if (!folder.empty()) std::filesystem::create_directories(folder, ignored);
    ExportResult result;
    try {
        if (job.geometry.dirty()) job.geometry.update(job.network);
        result = exportFormats()[job.format].write(job);
    } catch (const std::exception& problem) {
        result = {false, problem.what()};
    }
    if (!result.first) result.second = "Export failed: " + result.second;
    return result;
}
