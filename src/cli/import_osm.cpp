#include <cstdio>

#include "cli/cli.h"
#include "cli/file_commands.h"
#include "document/map_file.h"
#include "formats/openstreetmap/osm_import.h"
#include "services/files.h"

int importOsmCommand(int argc, char** argv, const std::string&) {
    if (argc < 4 || lowerExtension(argv[3]) == ".osm") {  // as for *.osm: it would replace the second of them
        std::fprintf(stderr, "usage: korvantis --import-osm <in.osm> <out.json>\n");
        return 2;
    }
    Network map;
    OsmImportStats stats;
    std::string error;
    if (!importOsm(map, argv[2], {}, &error, &stats)) return failedWith(argv[2], error);
    if (!saveNetwork(map, argv[3], &error)) return failedWith(argv[3], error);
    std::printf("imported %d roads, %d junctions (%d signalised), %d roundabouts, %d speed signs; %.0f x %.0f m -> %s\n",
                stats.roads, stats.junctions, stats.signalised, stats.roundabouts, stats.speedSigns, stats.width, stats.height,
                argv[3]);
    return 0;
}
