// Makes the models and pictures that come with the program.
//
//   make_assets ROOT                       writes ROOT/assets/starter-pack and ROOT/resources/art; takes minutes
//   make_assets --look FILE.png [WORD]     draws the models side by side; those with WORD in their name from in front and behind

#include <cstdio>
#include <cstring>
#include <filesystem>

#include "look.h"
#include "model/catalog.h"
#include "models.h"
#include "pictures.h"
#include "render/drawings.h"

namespace {

struct Folder {
    const char* name;  // says what its models are, also to the program
    // Builds the models anew at each call, so look() shows the present shapes without any saved
    // files.
    std::vector<NamedModel> (*make)();
};
constexpr Folder kFolders[] = {{"nature", makePlants}, {"vehicles", makeVehicles}, {"roadside", makeRoadside}};

bool writeModels(const std::string& pack) {
    bool written = true;
    for (const Folder& folder : kFolders) {
        const std::string path = pack + "/" + folder.name;
        std::filesystem::create_directories(path);
        // Unlike &&, &= still calls saveModel() after a failure, so one bad file does not stop the
        // others but makes the result false.
        for (const NamedModel& model : folder.make()) written &= saveModel(model.solid, path, model.name);
    }
    return written;
}

bool writePictures(const std::string& root) {
    const std::string textures = root + "/assets/" + kStarterPack + "/Textures/", art = root + "/resources/art/";
    std::filesystem::create_directories(textures);
    std::filesystem::create_directories(art);
    bool written = savePng(drawStreetPaint(KORVANTIS_FONT), textures + "T_Street_Decals.png");
    written &= savePng(drawAsphalt(), textures + "T_Concrete_Asphalt_BaseColor.png");
    written &= savePng(drawConcrete(), textures + "T_Concrete_BaseColor.png");
    written &= savePng(drawSoil(), textures + "T_Dirt_BaseColor.png");
    written &= savePng(renderIcon(256), art + "logo-256.png");
    // A plain & also draws this last picture when an earlier one failed; && would skip it.
    return written & savePng(drawHomeArt(1600, 700), art + "home-highway.png");
}

bool look(const char* file, const std::string& word) {
    std::vector<NamedModel> all;
    for (const Folder& folder : kFolders)
        for (const NamedModel& model : folder.make()) {
            if (model.name.find(word) == std::string::npos) continue;
            all.push_back(model);
            // The rear view comes right after its model. As sideBySide() has 4 or 8 columns, such
            // a pair never breaks across two rows.
            if (!word.empty()) all.push_back({model.name + ", behind", turnedBy(model.solid, 180)});
        }
    // The list has the same order as the cells, so it tells which picture is which.
    for (const NamedModel& model : all) std::printf("%5zu  %s\n", model.solid.facets.size(), model.name.c_str());
    return savePng(sideBySide(all), file);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc >= 3 && !std::strcmp(argv[1], "--look")) return look(argv[2], argc > 3 ? argv[3] : "") ? 0 : 1;
    // A lone argument that starts with a dash counts as a mistake, not as ROOT: --look without a
    // file ends here with 2 and makes no folder.
    if (argc != 2 || argv[1][0] == '-') {
        std::fprintf(stderr, "usage: make_assets ROOT | make_assets --look FILE.png [WORD]\n");
        return 2;
    }
    const std::string root = argv[1];
    // The pictures are begun only if all models were saved.
    return writeModels(root + "/assets/" + kStarterPack) && writePictures(root) ? 0 : 1;
}
