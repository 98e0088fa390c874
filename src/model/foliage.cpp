#include "model/foliage.h"

#include <algorithm>
#include <cctype>
#include <iterator>

#include "model/catalog.h"

namespace {

const std::vector<FoliagePreset> kPresets = {
    {"Deciduous", {"tree_default", "tree_oak", "tree_detailed", "tree_fat", "tree_tall", "tree_simple"}},
    {"Pines", {"tree_pineRoundA", "tree_pineRoundC", "tree_pineTallA", "tree_pineTallB", "tree_pineSmallA", "tree_cone"}},
    {"Palms", {"tree_palmTall", "tree_palmBend", "tree_palmDetailedTall", "tree_palmShort"}},
    {"Bushes & rocks",
     {"plant_bush", "plant_bushLarge", "plant_bushDetailed", "rock_largeA", "rock_smallA", "grass_large", "flower_redA",
      "flower_yellowA"}},
    {"Autumn", {"tree_default_fall", "tree_oak_fall", "tree_detailed_fall", "tree_fat_fall"}},
    {"Tropical", {}},
};

}  // namespace

const std::vector<FoliagePreset>& foliagePresets() { return kPresets; }

bool isTropicalPlant(const CatalogEntry& entry) {
    if (entry.pack != kTropicalPack) return false;
    std::string name = entry.name;
    std::transform(name.begin(), name.end(), name.begin(), [](unsigned char c) { return char(std::tolower(c)); });
    const char* const words[] = {"palm", "tree", "plant", "fern", "bush"};
    return std::any_of(std::begin(words), std::end(words),
                       [&](const char* word) { return name.find(word) != std::string::npos; });
}

bool isFoliage(const std::string& model) {
    const int index = catalogIndex(model);
    if (index < 0) return false;
    const CatalogEntry& entry = catalog()[index];
    const auto holds = [&](const FoliagePreset& preset) { return std::ranges::count(preset.models, entry.name) > 0; };
    return std::ranges::any_of(kPresets, holds) || isTropicalPlant(entry);
}
