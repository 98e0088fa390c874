#pragma once
// Scenarios of the map for other simulators, with the road network that they run on.
//
// `geo` holds the map's up-to-date geometry. The files of an export appear together once all are complete, or not at all; then
// `error` gets one sentence. It and the other pointers may be null.

#include <cstdint>
#include <string>

#include "formats/format_stats.h"

struct GeoCache;
struct Network;
struct Scenario;

struct OscOptions {
    int oscMinor = 2;       // OpenSCENARIO 1.x
    int odrMinor = 6;       // OpenDRIVE 1.x
    std::string simulator;  // the target's key; the files are the same for all
};

// `path` gets the scenario as OpenSCENARIO 1.x. Beside it lie the OpenDRIVE file, the catalogues of actors and, where the
// scenario has them, the values to try its parameters with and its criteria. `stats` gets a note for each thing that simulators
// will do otherwise.
bool exportScenario(const Network& map, const GeoCache& geo, const Scenario& scenario, const std::string& path,
                    std::string* error, const OscOptions& options = {}, FormatStats* stats = nullptr);

// A folder with one scenario file for each of `scenarioVariants` (scenario/variants.h), 500 at most, on one road network.
bool exportVariants(const Network& map, const GeoCache& geo, const Scenario& scenario, const std::string& folder, int samples,
                    uint32_t seed, int* written, std::string* error, const OscOptions& options = {},
                    FormatStats* stats = nullptr);

// A draft in the language of OpenSCENARIO 2.0, with the OpenDRIVE file beside it.
bool exportOsc2(const Network& map, const GeoCache& geo, const Scenario& scenario, const std::string& path, std::string* error,
                FormatStats* stats);
