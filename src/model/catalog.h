#pragma once
// The 3-D models that a map can place. They live in packs, one folder each under "assets"; a map names a model by its key:
// pack folder, "/", file name without extension.
//
// `initCatalog` runs once at start-up; afterwards every thread may read.

#include <set>
#include <string>
#include <vector>

struct Network;

struct AssetPack {
    std::string folder;  // under the catalogue's root; empty for files lying directly in it
    std::string label;   // shown to the user as the group of the pack's models
    std::string author, licence, homepage;
    std::string licenceFile;  // relative to the root
    std::string credit;       // one line for the about page
    bool verified = false;    // the licence allows commercial use and redistribution
    float scale = 1;          // from the models' units to metres
};

struct CatalogEntry {
    std::string key, name, pack;
    std::string category;  // the pack's label
    std::string file;      // relative to the root
    float scale = 1;
    std::string preview;  // relative to the root; may be empty
};

// Replaces the catalogue by the models found under `root`. Indices from before are no longer valid.
void initCatalog(const std::string& root);
const std::vector<CatalogEntry>& catalog();
const std::string& catalogRoot();

// The model with this key, or else any of the same name; -1 when there is none.
int catalogIndex(const std::string& key);
// The factor from the model's units to metres; 1 for an unknown key.
float catalogScale(const std::string& key);

// The keys of the models that a map's props name and that are not installed.
std::set<std::string> missingModels(const Network& map);

// For a sentence about them: "town/kiosk, town/bench, town/bin and 4 more", and where to allow a pack that is there.
std::string shortModelList(const std::set<std::string>& models);

const std::vector<AssetPack>& assetPacks();
const AssetPack* assetPack(const std::string& folder);

// Packs without a verified licence are left out unless allowed; takes effect at the next `initCatalog`.
void setAllowUnverifiedAssets(bool allow);
bool allowUnverifiedAssets();
std::vector<std::string> skippedPacks();

// The models that come with the program.
inline constexpr char kStarterPack[] = "starter-pack";

// Plants that have to be bought.
inline constexpr char kTropicalPack[] = "Tropical_Environment_Pack_v2.0_Ready";
