#include "model/terrain_water.h"

#include <cstdint>
#include <limits>

#include "model/plane.h"
#include "model/terrain_grid.h"

namespace {

constexpr float kDry = std::numeric_limits<float>::quiet_NaN();
constexpr float kFreeboard = 0.3f;   // m from a river's surface up to the ground it runs through
constexpr float kBrushBank = 0.4f;   // share of the brush radius over which the bed rises to the bank
constexpr float kShoreCells = 1.5f;  // a pond reaches this far past its outline, so that it meets the bank

struct Flood {
    std::vector<int> cells;
    bool leaks = false;  // reached the edge of the map
};

float groundAt(const Terrain& terrain, int index) { return terrain.heights ? (*terrain.heights)[index] : 0; }

int nearestSample(const Terrain& terrain, const glm::vec2& p) {
    const auto nearest = [&](float at, float origin, int res) {
        return int(std::fmin(std::fmax(std::round((at - origin) / terrain.cell), 0.f), float(res - 1)));
    };
    return nearest(p.y, terrain.originZ, terrain.resZ) * terrain.resX + nearest(p.x, terrain.originX, terrain.resX);
}

// Water passes between direct neighbours only. With `untilLeak` the search ends as soon as it reaches the edge.
Flood flood(const Terrain& terrain, const glm::vec2& p, float level, bool untilLeak) {
    Flood result;
    const int start = nearestSample(terrain, p);
    if (!(level > groundAt(terrain, start))) return result;

    const int columns = terrain.resX, rows = terrain.resZ;
    std::vector<uint8_t> seen(size_t(columns) * rows);
    std::vector<int> open{start};
    seen[start] = 1;
    const auto spread = [&](int index) {
        if (seen[index] || !(groundAt(terrain, index) < level)) return;
        seen[index] = 1;
        open.push_back(index);
    };
    while (!open.empty()) {
        const int index = open.back();
        open.pop_back();
        result.cells.push_back(index);
        const int column = index % columns, row = index / columns;
        if (column == 0 || row == 0 || column == columns - 1 || row == rows - 1) {
            result.leaks = true;
            if (untilLeak) break;
        }
        if (column + 1 < columns) spread(index + 1);
        if (column > 0) spread(index - 1);
        if (row + 1 < rows) spread(index + columns);
        if (row > 0) spread(index - columns);
    }
    return result;
}

TerrainRegion widened(const Extent& extent, float margin) {
    return {true, extent.min.x - margin, extent.min.y - margin, extent.max.x + margin, extent.max.y + margin};
}

SampleBox samplesIn(const Terrain& terrain, const Extent& extent, float margin, int border = 0) {
    return samplesIn(terrain, extent.min - margin, extent.max + margin, border);
}

// Lowers the ground towards a bed, by the full way at weight 1; never raises it.
void dig(Terrain& terrain, float& height, float bed, float weight) {
    const float lowered = height + weight * (bed - height);
    if (!(lowered < height)) return;
    height = lowered;
    widenBounds(terrain, lowered);
}

// The water surface at each point of a river, from the ground before the river is dug.
std::vector<float> riverSurface(const Terrain& terrain, const std::vector<glm::vec2>& path) {
    std::vector<float> surface;
    for (const glm::vec2& p : path) {
        const float level = terrain.heightAt(p.x, p.y) - kFreeboard;
        surface.push_back(surface.empty() ? level : std::min(level, surface.back()));
    }
    return surface;
}

}  // namespace

std::vector<int> floodRegion(const Terrain& terrain, const glm::vec2& p, float level, bool* leaks) {
    Flood result = flood(terrain, p, level, false);
    if (leaks) *leaks = result.leaks;
    return std::move(result.cells);
}

float basinRimLevel(const Terrain& terrain, const glm::vec2& p) {
    const auto leaksAt = [&](float level) { return flood(terrain, p, level, true).leaks; };
    const float ground = groundAt(terrain, nearestSample(terrain, p));
    float holds = ground + 0.01f, leaks = std::max(ground, terrain.maxH) + 1;
    if (leaksAt(holds)) return kDry;
    if (!leaksAt(leaks)) return leaks;
    for (int i = 0; i < 22; ++i) {
        const float middle = (holds + leaks) * 0.5f;
        (leaksAt(middle) ? leaks : holds) = middle;
    }
    return holds;
}

TerrainRegion waterFill(Terrain& terrain, const glm::vec2& p, float level, bool* leaks) {
    const std::vector<int> cells = floodRegion(terrain, p, level, leaks);
    if (cells.empty()) return {};

    float* water = terrain.mutableWater();
    Extent extent;
    for (const int index : cells) {
        const int column = index % terrain.resX, row = index / terrain.resX;
        // One sample up the shore all around, so that the surface meets the ground.
        for (int z = std::max(row - 1, 0); z <= std::min(row + 1, terrain.resZ - 1); ++z)
            for (int x = std::max(column - 1, 0); x <= std::min(column + 1, terrain.resX - 1); ++x)
                water[size_t(z) * terrain.resX + x] = level;
        const glm::vec2 pos(terrain.originX + column * terrain.cell, terrain.originZ + row * terrain.cell);
        extent = {glm::min(extent.min, pos), glm::max(extent.max, pos)};
    }
    return widened(extent, 2 * terrain.cell);
}

TerrainRegion waterBrush(Terrain& terrain, const glm::vec2& centre, float radius, float level, bool erase, float depth) {
    if (std::isnan(level) && !erase) return {};
    const float r = std::max(terrain.cell, radius);
    const Extent extent{centre, centre};
    if (depth > 0 && !erase) {
        float* heights = terrain.mutableData();
        forSamples(terrain, samplesIn(terrain, extent, r), [&](size_t index, const glm::vec2& pos) {
            const float d = glm::distance(pos, centre) / r;
            if (d < 1) dig(terrain, heights[index], level - depth, bankWeight(d - (1 - kBrushBank), kBrushBank));
        });
    }
    float* water = terrain.mutableWater();
    forSamples(terrain, samplesIn(terrain, extent, r, 1), [&](size_t index, const glm::vec2& pos) {
        if (glm::distance(pos, centre) <= r) water[index] = erase ? kDry : level;
    });
    return widened(extent, r + terrain.cell);
}

TerrainRegion waterArea(Terrain& terrain, const std::vector<glm::vec2>& polygon, float level, bool erase, float depth,
                        float falloff) {
    if (polygon.size() < 3 || (std::isnan(level) && !erase)) return {};
    const float bank = std::max(0.f, falloff), shore = kShoreCells * terrain.cell, reach = std::max(bank, shore);
    const bool digs = depth > 0 && !erase;
    const Extent extent = extentOf(polygon);
    if (digs) {
        float* heights = terrain.mutableData();
        forSamples(terrain, samplesIn(terrain, extent, bank), [&](size_t index, const glm::vec2& pos) {
            dig(terrain, heights[index], level - depth, bankWeight(polygonDistance(polygon, pos), bank));
        });
    }
    float* water = terrain.mutableWater();
    forSamples(terrain, samplesIn(terrain, extent, reach, 1), [&](size_t index, const glm::vec2& pos) {
        const float distance = polygonDistance(polygon, pos);
        // All the way up a dug bank, or the water's edge would hang over it.
        const bool inBank = digs && distance < bank && groundAt(terrain, int(index)) < level;
        if (erase ? distance <= 0 : distance <= shore || inBank) water[index] = erase ? kDry : level;
    });
    return widened(extent, reach + terrain.cell);
}

TerrainRegion waterRiver(Terrain& terrain, const std::vector<glm::vec2>& path, float width, float depth, float bank) {
    if (path.size() < 2) return {};
    const std::vector<float> surface = riverSurface(terrain, path);
    const float half = width / 2, margin = std::max(0.f, bank) + half + terrain.cell;
    const Extent extent = extentOf(path);
    float *heights = terrain.mutableData(), *water = terrain.mutableWater();
    forSamplesAlong(terrain, path, margin, [&](size_t index, const glm::vec2&, float distance, float place) {
        const size_t from = size_t(place), to = std::min(from + 1, path.size() - 1);
        const float level = glm::mix(surface[from], surface[to], place - from);
        dig(terrain, heights[index], level - depth, bankWeight(distance - half, bank));
        const bool inBank = distance < half + bank && heights[index] < level;
        if (distance <= half + terrain.cell || inBank) water[index] = level;
    });
    return widened(extent, margin + terrain.cell);
}

void waterClear(Terrain& terrain) { terrain.water.reset(); }
