#include "editor/underlay_pictures.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "formats/terrain/shrink.h"
#include "model/terrain_grid.h"

namespace {

constexpr float kAboveGround = 0.04f;  // m
constexpr int kPixelsPerCell = 8, kMostCells = 160;

using Colour = std::array<uint8_t, 3>;

// Transparent where there is no data.
Pixel shaded(const Raster& raster, int x, int y, float metresPerPixel) {
    constexpr float kLightAcross = 0.502519f, kLightUp = 0.703526f;  // a unit vector, from the upper left
    constexpr float kShadow = 0.15f;
    const auto height = [&](int column, int row) { return raster.heights[size_t(row) * raster.width + column]; };
    if (std::isnan(height(x, y))) return {};
    const auto slope = [&](float rise) { return std::isnan(rise) ? 0 : rise / (2 * metresPerPixel); };
    const float gx = slope(height(std::min(x + 1, raster.width - 1), y) - height(std::max(x - 1, 0), y));
    const float gy = slope(height(x, std::min(y + 1, raster.height - 1)) - height(x, std::max(y - 1, 0)));
    const float light = (kLightAcross * (gx + gy) + kLightUp) / std::sqrt(gx * gx + gy * gy + 1);
    const uint8_t grey = uint8_t(255 * std::clamp(kShadow + (1 - kShadow) * light, 0.f, 1.f));
    return {grey, grey, grey, 255};
}

// From violet over green to yellow; `t` runs from 0 to 1.
Colour heightColour(float t) {
    constexpr glm::vec3 kStops[] = {
        {0.27f, 0.00f, 0.33f}, {0.23f, 0.32f, 0.55f}, {0.13f, 0.57f, 0.55f}, {0.37f, 0.79f, 0.38f}, {0.99f, 0.91f, 0.14f}};
    const float place = 4 * t;
    const int stop = std::clamp(int(place), 0, 3);
    const float along = place - stop;
    const glm::vec3 colour = 255.f * (kStops[stop] * (1 - along) + kStops[stop + 1] * along);
    return {uint8_t(colour.r), uint8_t(colour.g), uint8_t(colour.b)};
}

Colour classColour(int classification) {
    switch (classification) {
        case 2:  // ground
            return {166, 124, 82};
        case 3:  // low vegetation
            return {140, 200, 110};
        case 4:  // medium vegetation
            return {80, 170, 70};
        case 5:  // high vegetation
            return {30, 120, 40};
        case 6:  // building
            return {220, 80, 70};
        case 9:  // water
            return {70, 130, 230};
        case 11:  // road
            return {120, 120, 125};
        case 17:  // bridge
            return {230, 170, 60};
        default:
            return {205, 205, 205};
    }
}

// Beyond the map it goes on as high as its edge: falling to 0 there, a picture would sink into the last metres of the map.
float groundUnder(const Terrain& terrain, float x, float z) {
    const Extent map = extentOf(terrain);
    return terrain.heightAt(std::clamp(x, map.min.x, map.max.x), std::clamp(z, map.min.y, map.max.y));
}

}  // namespace

Image reliefPicture(const Raster& raster, double metresPerPixel) {
    const float pixel = float(std::max(metresPerPixel, 0.001));
    const int factor = shrinkFactor(raster.width, raster.height, kLargestUnderlayPicture);
    Image out(shrunk(raster.width, factor), shrunk(raster.height, factor));
    const auto at = [&](int x, int y) { return shaded(raster, x, y, pixel); };
    shrinkPixels(raster.width, raster.height, factor, at, out.rgba.data());
    return out;
}

DrapedMesh drapedMesh(const Terrain& terrain, int width, int height, const double a[6]) {
    const auto cells = [](int pixels) { return pixels < 8 * kPixelsPerCell ? 8 : std::min(pixels / kPixelsPerCell, kMostCells); };
    const int columns = cells(width), rows = cells(height);
    DrapedMesh mesh;
    for (int j = 0; j <= rows; ++j)
        for (int i = 0; i <= columns; ++i) {
            const double px = double(width) * i / columns, py = double(height) * j / rows;
            const float x = float(a[0] + a[1] * px + a[2] * py), z = float(a[3] + a[4] * px + a[5] * py);
            mesh.positions.push_back({x, groundUnder(terrain, x, z) + kAboveGround, z});
            mesh.texcoords.push_back({float(i) / columns, float(j) / rows});
            if (i == columns || j == rows) continue;
            const uint32_t k = uint32_t(j * (columns + 1) + i), below = k + columns + 1;
            mesh.indices.insert(mesh.indices.end(), {k, k + 1, below + 1, k, below + 1, below});
        }
    return mesh;
}

std::vector<uint8_t> pointColours(const PointCloud& cloud, const std::vector<glm::vec3>& positions, int colourBy) {
    float low = 1e9f, high = -1e9f;
    for (const glm::vec3& p : positions) {
        low = std::min(low, p.y);
        high = std::max(high, p.y);
    }
    uint16_t strongest = 1;
    for (const uint16_t intensity : cloud.intensity) strongest = std::max(strongest, intensity);

    const auto colourOf = [&](size_t i) -> Colour {
        if (colourBy == kOwnColours && 3 * i + 2 < cloud.rgb.size())
            return {cloud.rgb[3 * i], cloud.rgb[3 * i + 1], cloud.rgb[3 * i + 2]};
        if (colourBy == kByClass && i < cloud.classification.size()) return classColour(cloud.classification[i]);
        if (colourBy == kByIntensity && i < cloud.intensity.size()) {
            const uint8_t grey = uint8_t(255 * std::sqrt(float(cloud.intensity[i]) / strongest));
            return {grey, grey, grey};
        }
        return heightColour(high > low ? (positions[i].y - low) / (high - low) : 0.5f);
    };
    std::vector<uint8_t> colours(3 * positions.size());
    for (size_t i = 0; i < positions.size(); ++i) {
        const Colour colour = colourOf(i);
        std::copy_n(colour.begin(), 3, &colours[3 * i]);
    }
    return colours;
}
