#pragma once
// The formats that the editor writes, and an export that runs beside the drawing, on a copy of the map.

#include <future>
#include <string>
#include <utility>
#include <vector>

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
    int scenario = 0;        // below 0 one of the map's own, counted from the end; else a ready-made kind
    int odrMinor = 6, oscMinor = 2;
    ExportOptions options;
};

// Whether a format takes a scenario along.
enum class ScenarioUse { None, WhereThereAreSome, Always };

// One row is all that a new writer needs here.
struct ExportFormat {
    const char* menu;   // its name in menus and among the commands
    const char* label;  // in the dialog
    const char* extension;
    const char* description;
    const char* suffix = "";       // of the suggested name
    bool simulator = false;        // asks for the target simulator and its OpenDRIVE version
    bool scenarioVersion = false;  // and which OpenSCENARIO 1.x it reads, which the description then tells
    bool soundNetwork = false;     // warns when validation found errors
    bool scene = false;            // asks what of the map to take along
    bool groundTruth = false;      // and whether to write the ground truth beside it
    ScenarioUse scenario = ScenarioUse::None;
    GeoDetail detail = GeoDetail::Paint;  // that it reads
    // Writes the file and says what is in it. On failure the text is the reason.
    ExportResult (*write)(const ExportJobData& job);
};
const std::vector<ExportFormat>& exportFormats();

struct ExportJob {
    std::future<ExportResult> result;
    std::string name;    // of the file
    double started = 0;  // s of ImGui's clock
};

// For a thread of its own: touches nothing but the data.
ExportResult runExportJob(ExportJobData& job);
