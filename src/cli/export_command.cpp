#include "cli/export_command.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdio>
#include <filesystem>
#include <string>

#include "cli/cli.h"
#include "formats/opendrive/opendrive.h"

namespace {

constexpr int kOutput = 3, kFirstOption = 4;  // in the command line
constexpr int kOpenDriveMinor = 6;

// One file to write. The functions of the table below print what they wrote, or explain in `error` why they did not.
struct Export {
    const MapCall& call;
    const char* out;

    std::string option(const char* name) const { return flag(call.argc, call.argv, kFirstOption, name, ""); }
};

// The number behind the point of a version such as "1.7".
int minorOf(const std::string& version, int fallback) {
    const size_t point = version.find('.');
    if (point == version.npos) return fallback;
    int minor = 0;
    std::from_chars(version.data() + point + 1, version.data() + version.size(), minor);
    return minor;
}

bool writeOpenDrive(const Export& file, std::string& error) {
    const OdrOptions options{minorOf(file.option("--odr-version"), kOpenDriveMinor), file.call.simulator};
    OdrStats stats;
    if (!exportOpenDrive(file.call.map, file.call.cache, file.out, &error, &stats, options)) return false;
    std::printf(
        "wrote %s: OpenDRIVE 1.%d, %d roads, %d connecting roads, %d junctions, %d signals (reference lines within %.1f cm)\n",
        file.out, stats.minor, stats.roads, stats.connectingRoads, stats.junctions, stats.signals, 100 * stats.maxDeviation);
    return true;
}

struct Format {
    const char* ending;  // the first that fits decides; the last row takes what is left
    const char* name;
    bool (*write)(const Export& file, std::string& error);  // null = not there yet
};
constexpr Format kFormats[] = {
    {".xosc", "OpenSCENARIO", nullptr}, {".osc", "OpenSCENARIO 2.0", nullptr}, {".xodr", "OpenDRIVE", writeOpenDrive},
    {".osm", "Lanelet2", nullptr},      {".cr.xml", "CommonRoad", nullptr},    {".netccfg", "SUMO", nullptr},
    {".png", "heightmap", nullptr},     {".r16", "heightmap", nullptr},        {".semantics.json", "semantics", nullptr},
    {"", "3-D scene", nullptr},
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
    std::string error;
    if (format.write && format.write(file, error)) return 0;
    if (!format.write) error = std::string("files of the kind \"") + format.name + "\" cannot be written yet";
    std::fprintf(stderr, "export failed: %s\n", error.c_str());
    return 1;
}
