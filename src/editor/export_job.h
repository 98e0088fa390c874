#pragma once
// The formats that the editor writes, and an export that runs in the background, on a copy of the map.

#include <functional>
#include <future>
#include <string>
#include <utility>
#include <vector>

#include "editor/scenario_types.h"
#include "formats/export_options.h"
#include "geometry/geo_cache.h"
#include "model/network.h"

using ExportResult = std::pair<bool, std::string>;  // success and what to tell the user

struct ExportJobData {
    Network network;
    GeoCache geometry;  // built by the job: a copy would hold up the drawing
    std::string path;
    std::string simulator;   // key of the target
    std::string assetsRoot;  // where the models and their textures are
    int format = 0;          // in `exportFormats`
    ScenarioChoice scenario = ScenarioKind(0);
    ExportOptions options;
};

// How the window offers a format of `formats/exports.h`.
struct ExportFormat {
    const char* name;          // in the self-test's report
    bool startsGroup = false;  // a line in the menu stands above it
    const char* menu;          // in menus and among the commands
    const char* label;         // in the dialog
    const char* extension;
    const char* description;
    const char* suffix = "";       // of the suggested name
    bool simulator = false;        // asks for the target simulator and its OpenDRIVE version
    bool scenarioVersion = false;  // and which OpenSCENARIO 1.x it reads, which the description then tells
    bool warnsOfErrors = false;    // that validation found
    bool scene = false;            // asks what of the map to take along
    bool groundTruth = false;      // and whether to write the ground truth beside it
};
const std::vector<ExportFormat>& exportFormats();
int exportFormatIndex(const std::string& extension);

// "map.semantics.json" becomes "map.xodr". For every path that a user typed: under another ending, ".json" above all, the export
// could take the place of a map.
std::string withExtension(const std::string& path, const std::string& extension);

struct ExportJob {
    std::future<ExportResult> result;
    std::function<std::string()> then;  // follows a success, on the drawing thread, and may add to the message
    std::string name;                   // of the file
    double started = 0;                 // s of ImGui's clock
};

// What went wrong in `work`, an exception too, becomes a message for the user.
ExportResult reportFailure(const std::function<ExportResult()>& work);

// For a thread of its own: touches nothing but the data.
ExportResult runExportJob(ExportJobData& job);
