#include "cli/cli.h"

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <string_view>

#include "cli/check_commands.h"
#include "cli/export_command.h"
#include "cli/map_commands.h"
#include "cli/scenario_commands.h"
#include "document/map_file.h"
#include "geometry/geo_cache.h"
#include "model/catalog.h"
#include "model/text.h"
#include "services/app_context.h"
#include "services/files.h"
#include "validate/sim_profiles.h"

namespace {

constexpr char kHelp[] =
    R"(korvantis commands (no window):
  --export <map.json> <out> [options]   the format by extension:
        .glb .gltf .obj .usda (3D scene)   .xodr (OpenDRIVE)   .xosc (OpenSCENARIO 1.x, with .xodr)
        .osc (OpenSCENARIO 2.0 draft)      .osm (Lanelet2)     .cr.xml (CommonRoad 2020a)
        .netccfg (SUMO plain XML + netconvert config)          .png (heightmap)   .semantics.json
      --odr-version 1.6|1.7|1.8  --osc-version 1.2|1.3  --simulator generic|esmini|carla
      --scenario TEMPLATE|NAME (scenario exports)  --no-terrain --no-markings --no-furniture --no-props
  --validate <map.json> [--deep] [--simulator KEY] [--json]   findings; exit 1 on errors
  --fix <map.json> <out.json> [--code CODE]   applies the one-click fixes of errors and warnings (or of one code), saves
  --run-scenario <map.json> <NAME|TEMPLATE> [--json]   runs and judges it; exit 1 if it fails
  --variants <map.json> <NAME|TEMPLATE> [--samples N] [--json]   every parameter variant
  --critical <map.json> <NAME|TEMPLATE> <PARAM> [--lo X --hi Y] [--json]   where the outcome flips (SI units)
  --info <map.json>   the map as JSON: roads, junctions, scenarios, georeference
  --presets   the built-in lane presets as JSON
  --import-osm <file.osm> <out.json>   --import-xodr <file.xodr> <out.json>   a new map from other programs' files
  --import-heightmap <map.json> <heightmap> [<height of black> <height of white>]   new ground for a map
  --preview <map.json or project folder> <out.png> [<pixels>]   a picture of it from above
  --list-assets   the 3D models that maps can use   --self-test [--auto] [--out FILE]   checks this installation
)";

struct Command {
    const char* name;
    int arguments;     // the least `argc` it needs; its options follow
    GeoDetail detail;  // that it reads
    int (*run)(const MapCall&);
    std::string_view options;  // besides --simulator
};

constexpr int kMapArgument = 2, kFirstOption = 3;

constexpr Command kCommands[] = {
    {"--info", 3, GeoDetail::Curves, infoCommand, "--json"},
    {"--validate", 3, GeoDetail::Paint, validateCommand, "--deep --json"},
    {"--fix", 4, GeoDetail::Paint, fixCommand, "--code"},
    {"--critical", 5, GeoDetail::Paint, criticalCommand, "--lo --hi --json"},
    {"--run-scenario", 4, GeoDetail::Paint, runScenarioCommand, "--json"},
    {"--variants", 4, GeoDetail::Paint, variantsCommand, "--samples --json"},
    {"--export", 4, GeoDetail::Nothing, exportCommand,  // builds what the format reads
     "--odr-version --osc-version --scenario --scenario-name --cut-in --junction --format --no-terrain --no-markings "
     "--no-furniture --no-props"},
};

// One that is misspelled would be left out without a word, and a nightly check that checks less would pass.
void tellStrangeOptions(const Command& command, const MapCall& call) {
    const std::string known = formatted(" --simulator %s ", std::string(command.options).c_str());
    for (int i = command.arguments; i < call.argc; ++i) {
        const std::string option = call.argv[i];
        if (option.starts_with("--") && known.find(" " + option + " ") == std::string::npos)
            std::fprintf(stderr, "note: %s has no option %s, and does without it\n", command.name, option.c_str());
    }
    if (!call.simulator.empty() && simProfile(call.simulator).id != call.simulator)
        std::fprintf(stderr, "note: no simulator called %s is known: this is for any\n", call.simulator.c_str());
}

const Command* findCommand(const std::string& name) {
    for (const Command& command : kCommands)
        if (name == command.name) return &command;
    return nullptr;
}

}  // namespace

bool isCliCommand(const std::string& argument) {
    return argument == "--presets" || argument == "--help-cli" || findCommand(argument);
}

int cliUsage() {
    std::fputs(kHelp, stderr);
    return 2;
}

int cliHelp() {
    std::fputs(kHelp, stdout);
    return 0;
}

int failedWith(const std::string& file, const std::string& error) {
    const bool named = error.find(file) != std::string::npos;
    std::fprintf(stderr, "%s%s\n", named ? "" : (file + ": ").c_str(), error.c_str());
    return 1;
}

void findModels(const std::string& root) {
    AppContext app;
    app.paths = AppPaths::detect(root);
    app.settings.load(app.settingsFile());
    setAllowUnverifiedAssets(app.settings.allowUnverifiedAssets);
    initCatalog(root + "/assets");
}

int runCli(int argc, char** argv, const std::string& root) {
    const std::string name = argv[1];
    if (name == "--help-cli") return cliUsage();
    findModels(root);
    if (name == "--presets") return presetsCommand();
    if (argc <= kMapArgument) return cliUsage();

    Network map;
    GeoCache cache;
    std::string lost;
    const Command* command = findCommand(name);
    cache.gpu = false;
    cache.detail = command ? command->detail : GeoDetail::Nothing;
    if (!loadMap(argv[kMapArgument], map, cache, lost)) return 1;
    if (!command || argc < command->arguments) return cliUsage();
    const MapCall call{argc, argv, map, cache, flag(argc, argv, kFirstOption, "--simulator", ""), lost};
    tellStrangeOptions(*command, call);
    return command->run(call);
}

bool readMap(const char* path, Network& map, std::string& error) {
    SharedIds shared;
    if (!loadPipedNetwork(map, path, &error, &shared)) return false;
    for (const std::string& fault : {error, shared.words()})
        if (!fault.empty()) std::fprintf(stderr, "%s: %s\n", path, fault.c_str());
    return true;
}

bool loadMap(const char* path, Network& map, GeoCache& cache, std::string& error) {
    if (!readMap(path, map, error)) {
        std::fprintf(stderr, "cannot load %s: %s\n", path, error.c_str());
        return false;
    }
    cache.update(map);
    return true;
}

bool saveMap(const Network& map, const std::string& source, const std::string& lost, const std::string& path,
             std::string& error) {
    std::error_code absent;
    if (!lost.empty() && std::filesystem::equivalent(source, path, absent))
        return fail(&error, "the file stays as it is, for not all of it was read: --fix can save what was under another name");
    return saveNetwork(map, path, &error);
}

std::string flag(int argc, char** argv, int first, const char* name, const char* fallback) {
    for (int i = first; i + 1 < argc; ++i)
        if (std::strcmp(argv[i], name) == 0) return argv[i + 1];
    return fallback;
}

bool has(int argc, char** argv, int first, const char* name) {
    for (int i = first; i < argc; ++i)
        if (std::strcmp(argv[i], name) == 0) return true;
    return false;
}
