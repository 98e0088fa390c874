// From an OpenStreetMap file to an OpenDRIVE file: our two commands, --import-osm and --export, next to what netconvert takes
// for the same. The file is named by the environment variable KORVANTIS_OSM.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>

#include "document/map_file.h"
#include "formats/opendrive/odr_export.h"
#include "formats/openstreetmap/osm_import.h"
#include "services/process.h"

namespace {

// Two ways from the same OpenStreetMap file to OpenDRIVE are timed, our own within this process
// and netconvert as a program of its own, whose start is part of its time. The path comes from the
// environment and is null when unset, so both benchmarks ask for it before they begin. Both write
// to the temporary directory and remove their files after the last round.
const char* osmFile() { return std::getenv("KORVANTIS_OSM"); }

std::string scratch(const char* name) { return (std::filesystem::temp_directory_path() / name).string(); }

void OsmToOpenDrive(benchmark::State& state) {
    if (!osmFile()) return state.SkipWithError("KORVANTIS_OSM names no file");
    const std::string json = scratch("korvantis_bench.json"), xodr = scratch("korvantis_bench.xodr");
    for (auto _ : state) {
        Network imported, map;
        std::string error;
        // The map is saved and loaded again because the two commands hand it over as a file. The
        // first step that fails stops the chain, and its message stays in error.
        bool done = importOsm(imported, osmFile(), {}, &error, nullptr) && saveNetwork(imported, json, &error) &&
                    loadNetwork(map, json, &error);
        GeoCache cache;
        cache.gpu = false;
        cache.update(map);
        done = done && exportOpenDrive(map, cache, xodr, &error, nullptr);
        if (!done) state.SkipWithError(error.c_str());
    }
    std::filesystem::remove(json);
    std::filesystem::remove(xodr);
}
BENCHMARK(OsmToOpenDrive)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);

void NetconvertOsmToOpenDrive(benchmark::State& state) {
    if (!osmFile() || !programInstalled("netconvert")) return state.SkipWithError("no file, or no netconvert");
    // The 0 keeps a SUMO_HOME that is already set.
    setenv("SUMO_HOME", "/usr/share/sumo", 0);
    const std::string xodr = scratch("netconvert_bench.xodr");
    for (auto _ : state)
        if (runProcess({"netconvert", "--osm-files", osmFile(), "--opendrive-output", xodr}).code != 0)
            state.SkipWithError("netconvert failed");
    std::filesystem::remove(xodr);
}
BENCHMARK(NetconvertOsmToOpenDrive)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);

}  // namespace
