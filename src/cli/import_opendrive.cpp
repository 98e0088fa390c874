#include <cstdio>

#include "cli/cli.h"
#include "cli/file_commands.h"
#include "document/map_file.h"
#include "formats/opendrive/odr_import.h"
#include "services/files.h"

int importOpenDriveCommand(int argc, char** argv, const std::string&) {
    if (argc < 4 || lowerExtension(argv[3]) == ".xodr") {  // as for *.xodr: it would replace the second of them
        std::fprintf(stderr, "usage: korvantis --import-xodr <in.xodr> <out.json>\n");
        return 2;
    }
    Network map;
    OdrImportStats stats;
    std::string error;
    if (!importOpenDrive(map, argv[2], &error, &stats)) return failedWith(argv[2], error);
    if (!saveNetwork(map, argv[3], &error)) return failedWith(argv[3], error);
    std::printf("imported %d roads, %d junctions (%d skipped) -> %s\n", stats.roads, stats.junctions, stats.skipped, argv[3]);
    for (const std::string& lost : importNotes(stats)) std::printf("%s\n", lost.c_str());
    return 0;
}
