// What maps can be made of: 3-D models and ready-made cross-sections.

#include <cstdio>
#include <nlohmann/json.hpp>

#include "cli/cli.h"
#include "cli/file_commands.h"
#include "document/profile_json.h"
#include "model/catalog.h"
#include "model/network.h"

namespace {

using nlohmann::json;

json presetJson(const Profile& profile) {
    json lanes = json::array();
    for (const Lane& lane : profile.lanes)
        lanes.push_back({{"type", laneInfo(lane.type).name}, {"width", lane.width}, {"dir", lane.dir}, {"speed", lane.speed}});
    return {{"name", profile.name}, {"lanes", lanes}, {"profile", json::parse(profileToString(profile))}};
}

}  // namespace

int listAssetsCommand(int, char**, const std::string& root) {
    loadModelCatalog(root);
    for (const CatalogEntry& model : catalog())
        std::printf("%s\t%s\t%s\n", model.key.c_str(), model.category.c_str(), model.file.c_str());
    for (const std::string& pack : skippedPacks())
        std::fprintf(stderr, "left out, its licence is not verified: %s\n",
                     pack.empty() ? "files directly in the assets folder" : pack.c_str());
    return 0;
}

int presetsCommand(int, char**, const std::string& root) {
    loadModelCatalog(root);
    json presets = json::array();
    for (const Profile& profile : builtinProfiles()) presets.push_back(presetJson(profile));
    return printJson(presets);
}
