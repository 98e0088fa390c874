// Pictures made without a window: previews of maps, the start screen's art, the icon and the sign faces.

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "cli/file_commands.h"
#include "document/map_file.h"
#include "model/network.h"
#include "project/pictures.h"
#include "render/drawings.h"
#include "render/sign_atlas.h"
#include "services/files.h"

namespace {

constexpr int kPreviewSize = 1024, kSignCell = 128, kIconSize = 512;  // px
constexpr int kLargest = 16384;

int usage(const char* text) {
    std::fprintf(stderr, "usage: korvantis %s\n", text);
    return 2;
}

int save(const Image& image, const std::string& path) {
    if (savePng(image, path)) return 0;
    std::fprintf(stderr, "cannot write %s\n", path.c_str());
    return 1;
}

// The size given as argv[index], or `standard` without one; 0 when it is no sensible number.
int sizeArgument(int argc, char** argv, int index, int standard) {
    if (argc <= index) return standard;
    char* end = nullptr;
    const long size = std::strtol(argv[index], &end, 10);
    return *end == 0 && size >= 8 && size <= kLargest ? int(size) : 0;
}

}  // namespace

int previewCommand(int argc, char** argv, const std::string&) {
    const int size = sizeArgument(argc, argv, 4, kPreviewSize);
    const bool replacesMap = argc > 3 && lowerExtension(argv[3]) == ".json";  // as for *.json in a folder of two
    if (argc < 4 || !size || replacesMap) return usage("--preview <map.json or project folder> <out.png> [size]");
    std::error_code unreadable;
    std::filesystem::path folder = std::filesystem::absolute(argv[2], unreadable);
    if (folder.filename() == kProjectFile) folder = folder.parent_path();
    const bool isProject = std::filesystem::exists(folder / kProjectFile, unreadable);
    Network map;
    Project project;
    std::string error;
    const bool loaded = isProject ? project.load(folder.string(), &error) : loadNetworkOrPipe(map, argv[2], &error);
    if (!error.empty()) std::fprintf(stderr, "cannot load %s: %s\n", argv[2], error.c_str());
    if (!loaded) return 1;
    return save(isProject ? renderBlueprintProject(project, size) : renderBlueprintMap(map, size), argv[3]);
}

int illustrationsCommand(int argc, char** argv, const std::string&) {
    if (argc < 3) return usage("--illustrations <folder>");
    const std::string folder = argv[2];
    std::error_code ignored;  // a folder that cannot be made fails the saving
    std::filesystem::create_directories(folder, ignored);
    const int map = save(renderMapIllustration(720, 380), folder + "/map.png");
    return map ? map : save(renderProjectIllustration(720, 380), folder + "/project.png");
}

int iconCommand(int argc, char** argv, const std::string&) {
    if (argc < 3) return usage("--make-icon <out.png>");
    return save(renderIcon(kIconSize), argv[2]);
}

int icoCommand(int argc, char** argv, const std::string&) {
    if (argc < 3) return usage("--make-ico <out.ico>");
    if (saveIco(argv[2])) return 0;
    std::fprintf(stderr, "cannot write %s\n", argv[2]);
    return 1;
}

int signAtlasCommand(int argc, char** argv, const std::string& root) {
    const int cell = sizeArgument(argc, argv, 3, kSignCell);
    if (argc < 3 || !cell || cell > kLargest / 8) return usage("--sign-atlas <out.png> [cell]");
    return save(renderSignAtlas(root + "/resources/fonts/OpenSans-Bold.ttf", cell), argv[2]);
}
