#include <cstdio>

#include "cli/cli.h"
#include "cli/modes.h"
#include "document/map_file.h"
#include "formats/opendrive/odr_import.h"

int importOpenDriveMode(int argc, char** argv, const std::string&) {
    if (argc < 4) {
        std::fprintf(stderr, "usage: korvantis --import-xodr <in.xodr> <out.json>\n");
        return 2;
    }
    Network map;
    OdrImportStats stats;
    std::string error;
    if (!importOpenDrive(map, argv[2], &error, &stats)) return failedWith(argv[2], error);
    if (!saveNetwork(map, argv[3], &error)) return failedWith(argv[3], error);
    std::printf("imported %d roads, %d junctions (%d skipped) -> %s\n", stats.roads, stats.junctions, stats.skipped, argv[3]);
    const std::string plain = plainJunctions(stats);
    if (!plain.empty()) std::printf("%s\n", plain.c_str());
    if (stats.movedX != 0 || stats.movedY != 0)
        std::printf("moved by %.0f m east and %.0f m north: the file's coordinate system is not known here\n", stats.movedX,
                    stats.movedY);
    return 0;
}
