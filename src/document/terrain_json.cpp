#include <bit>
#include <cstring>

#include "document/base64.h"
#include "document/json_fields.h"
#include "document/map_json.h"

namespace {

constexpr int kFewestSamples = 2, kMostSamples = 8193;  // along a side
constexpr float kDefaultCell = 2;                       // m

static_assert(std::endian::native == std::endian::little, "map files hold the samples as little-endian bytes");

json samplesToJson(const std::vector<float>& samples) {
    return b64encode(reinterpret_cast<const uint8_t*>(samples.data()), samples.size() * sizeof(float));
}

// Nothing when the text does not hold exactly `count` samples.
Terrain::Samples samplesFromJson(const json& in, size_t count) {
    const std::vector<uint8_t> bytes = b64decode(in.get_ref<const std::string&>());
    if (bytes.size() != count * sizeof(float)) return nullptr;
    auto samples = std::make_shared<std::vector<float>>(count);
    std::memcpy(samples->data(), bytes.data(), bytes.size());
    return samples;
}

}  // namespace

json terrainToJson(const Terrain& terrain, bool withArrays) {
    const Terrain defaults;
    json out{{"resX", terrain.resX},
             {"resZ", terrain.resZ},
             {"cell", savable(terrain.cell, defaults.cell)},
             {"origin", json::array({savable(terrain.originX, 0), savable(terrain.originZ, 0)})}};
    if (withArrays && terrain.heights) out["heights"] = samplesToJson(*terrain.heights);
    if (withArrays && terrain.water) out["water"] = samplesToJson(*terrain.water);
    return out;
}

Terrain terrainFromJson(const json& in) {
    Terrain terrain;
    const auto samplesAlong = [&](const char* key, int fallback) {
        const json* count = find(in, key);
        return count ? toNumber<int>(*count) : fallback;
    };
    const int both = samplesAlong("res", terrain.resX);  // old maps are square
    terrain.resX = std::clamp(samplesAlong("resX", both), kFewestSamples, kMostSamples);
    terrain.resZ = std::clamp(samplesAlong("resZ", both), kFewestSamples, kMostSamples);

    if (const json* cell = find(in, "cell")) terrain.cell = toNumber<float>(*cell);
    if (terrain.cell <= 0) terrain.cell = kDefaultCell;
    if (const json& origin = member(in, "origin"); origin.size() >= 2) {
        terrain.originX = toNumber<float>(origin.at(0));
        terrain.originZ = toNumber<float>(origin.at(1));
    }

    const size_t count = size_t(terrain.resX) * terrain.resZ;
    if (const json* heights = find(in, "heights")) terrain.heights = samplesFromJson(*heights, count);
    if (const json* water = find(in, "water")) terrain.water = samplesFromJson(*water, count);
    if (terrain.heights)
        for (float& height : *terrain.heights)
            if (!std::isfinite(height)) height = 0;
    terrain.updateBounds();
    return terrain;
}

std::string lostSamples(const json& in, const Terrain& read) {
    const auto lost = [&](const char* key, const Terrain::Samples& samples) {
        const json* text = find(in, key);
        return text && !samples && !text->get_ref<const std::string&>().empty();
    };
    const bool heights = lost("heights", read.heights), water = lost("water", read.water);
    if (!heights && !water) return "";
    return std::string("the file is damaged: ") +
           (heights && water ? "the heights of its ground and its water are"
            : heights        ? "the heights of its ground are"
                             : "its water is") +
           " lost";
}
