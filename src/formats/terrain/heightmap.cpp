#include "formats/terrain/heightmap.h"

#include <stb/stb_image.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <limits>
#include <memory>
#include <new>
#include <nlohmann/json.hpp>
#include <utility>
#include <vector>

#include "formats/terrain/picture.h"
#include "formats/terrain/raster.h"
#include "geometry/props_on_ground.h"
#include "geometry/roads_on_land.h"
#include "geometry/water_on_land.h"
#include "model/road_length.h"
#include "services/files.h"
#include "topology/keep_joins.h"

namespace {

constexpr const char* kNoMemory = "not enough memory for this heightmap";

bool readRaw(const std::string& path, Heightmap& out, std::string* error) {
    std::string bytes;
    readFile(path, bytes);
    const size_t count = bytes.size() / 2, side = size_t(std::lround(std::sqrt(double(count))));
    if (side < 2 || side * side != count) return fail(error, "a RAW heightmap must be square, 16-bit little-endian");
    out = {int(side), int(side), std::vector<float>(count), 0, 0};
    for (size_t i = 0; i < count; ++i) out.samples[i] = float(uint8_t(bytes[2 * i]) | uint8_t(bytes[2 * i + 1]) << 8) / 65535;
    return true;
}

bool readImage(const std::string& path, Heightmap& out, std::string* error) {
    const auto unreadable = [&](const std::string& reason) { return fail(error, "cannot read image: " + reason); };
    const FilePieces file(path);
    std::vector<uint8_t> bytes(file.size());
    if (!file.open() || !file.read(0, bytes.data(), bytes.size())) return unreadable("can't fopen");
    const std::string_view start(reinterpret_cast<const char*>(bytes.data()), std::min<size_t>(bytes.size(), 2));
    if (start == "II" || start == "MM")
        return fail(
            error,
            "an elevation model as GeoTIFF has its own place and heights: open the map and load it under Map > Georeference");
    if (const std::string fault = preparePicture(bytes); !fault.empty()) return unreadable(fault);
    int channels = 0;
    if (stbi_info_from_memory(bytes.data(), int(bytes.size()), &out.width, &out.height, &channels) &&
        int64_t(out.width) * out.height > kMostPixels)
        return fail(error, "image too large (over 400 megapixels)");
    std::vector<uint16_t> grey;
    if (!decodeGrey(bytes, out.width, out.height, grey)) return unreadable(stbi_failure_reason());
    if (out.width < 2 || out.height < 2) return fail(error, "a heightmap must have at least 2 x 2 pixels");
    out.samples.resize(grey.size());
    std::transform(grey.begin(), grey.end(), out.samples.begin(), [](uint16_t value) { return value / 65535.f; });
    return true;
}

bool readSamples(const std::string& path, Heightmap& out, std::string* error) {
    const std::string extension = std::filesystem::path(path).extension().string();
    if (extension == ".r16" || extension == ".raw") return readRaw(path, out, error);
    return readImage(path, out, error);
}

// What can't be read of the side file leaves the heights as they are.
void readSideFile(const std::string& heightmap, float& black, float& white) {
    std::string text;
    const std::string path = std::filesystem::path(heightmap).replace_extension(".json").string();
    if (!readPlainFile(path, text)) return;
    const nlohmann::json file = nlohmann::json::parse(text, nullptr, false);
    if (!file.is_object()) return;
    for (const auto& [key, height] : {std::pair("minHeight", &black), std::pair("maxHeight", &white)}) {
        const auto found = file.find(key);
        if (found == file.end()) continue;
        if (!found->is_number() || std::abs(found->get<double>()) > std::numeric_limits<float>::max()) return;
        *height = found->get<float>();
    }
}

// Where sample `i` of `count` falls between two neighbouring pixels of `size`.
struct Between {
    size_t first;
    float t;

    Between(int i, int count, int size) {
        const float at = float(i) / std::max(1, count - 1) * (size - 1);
        first = size_t(std::min(size - 2, int(at)));
        t = at - first;
    }
};

void stretchOver(Terrain& terrain, const Heightmap& from) {
    if (terrain.resX <= 0 || terrain.resZ <= 0) return;
    float* height = terrain.mutableData();
    for (int row = 0; row < terrain.resZ; ++row) {
        const Between z(row, terrain.resZ, from.height);
        const float *upper = &from.samples[z.first * from.width], *lower = upper + from.width;
        for (int column = 0; column < terrain.resX; ++column) {
            const Between x(column, terrain.resX, from.width);
            const auto along = [&](const float* line) { return line[x.first] * (1 - x.t) + line[x.first + 1] * x.t; };
            *height++ = from.black + (from.white - from.black) * (along(upper) * (1 - z.t) + along(lower) * z.t);
        }
    }
    terrain.updateBounds();
}

}  // namespace

bool readHeightmap(const std::string& path, const HeightmapImportOptions& options, Heightmap& out, std::string* error) try {
    if (!readSamples(path, out, error)) return false;
    out.black = options.min;
    out.white = options.max;
    if (options.sidecar) readSideFile(path, out.black, out.white);
    // Not the range itself: where every metre has its own grey, white stands for 65 km, and no ground is as high.
    const auto [lowest, highest] = std::minmax_element(out.samples.begin(), out.samples.end());
    for (const float grey : {*lowest, *highest})
        if (!(std::abs(out.black + (out.white - out.black) * grey) <= kHighestClimb))
            return fail(error, "the ground would reach beyond 10 km: check the heights of black and white");
    return true;
} catch (const std::bad_alloc&) {
    return fail(error, kNoMemory);
}

void applyHeightmap(Network& map, const Heightmap& heightmap, const HeightmapImportOptions& options) {
    Terrain land = map.terrain;
    stretchOver(land, heightmap);
    takeWaterAlong(land, map.terrain);
    if (!options.redrape) {
        map.terrain = std::move(land);
        return;
    }
    layOnLand(map, std::move(land));
    keepJoins(map);  // the ends of roads turned a little with their slopes
}

bool importHeightmap(Network& map, const std::string& path, const HeightmapImportOptions& options, std::string* error) try {
    Heightmap heightmap;
    if (!readHeightmap(path, options, heightmap, error)) return false;
    const Network before = map;
    applyHeightmap(map, heightmap, options);
    keepPropsOnGround(map, before);
    return true;
} catch (const std::bad_alloc&) {
    return fail(error, kNoMemory);
}
