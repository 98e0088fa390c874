// Land for a map that came without any: what its roads tell of it, and the smoothest hills between them.

#include <algorithm>
#include <glm/common.hpp>
#include <utility>

#include "geometry/parallel.h"
#include "geometry/road_bodies.h"
#include "geometry/road_ground.h"

namespace {

// A grid of heights, some of them known.
struct Level {
    int columns, rows;
    std::vector<float> heights;
    std::vector<uint8_t> known;

    Level(int columns, int rows) : columns(columns), rows(rows), heights(size_t(columns) * rows), known(size_t(columns) * rows) {}
    size_t at(int x, int z) const { return size_t(std::clamp(z, 0, rows - 1)) * columns + std::clamp(x, 0, columns - 1); }
};

// The lowest surface over each sample; nothing is known away from the roads.
Level lowestSurfaces(const Network& map, const GeoCache& built) {
    const Terrain& terrain = map.terrain;
    Level land(terrain.resX, terrain.resZ);
    std::ranges::fill(land.heights, INFINITY);
    const Network::IndexScope index(map);
    const RoadBodies bodies(map, built, built.cuttings);
    inParallel(index, built.threads, map.roads.size() + map.nodes.size(), [&](size_t i) {
        const RoadBody body =
            i < map.roads.size() ? bodies.road(map.roads[i].id) : bodies.node(map.nodes[i - map.roads.size()].id);
        forSamplesUnder(terrain, body,
                        [&](size_t sample, float height, Lie) { lowerTo(land.heights[sample], height - kGroundGap); });
    });
    for (size_t i = 0; i < land.heights.size(); ++i) land.known[i] = std::isfinite(land.heights[i]);
    return land;
}

// A road far above another one beside it is a bridge, and no land.
void dropBridges(Level& land, float cell) {
    constexpr float kSteepest = 0.5f, kLowestBridge = 2.5f;  // m per m; m
    std::vector<float> slopes = land.heights;                // how high a slope from the lowest roads comes
    const auto climb = [&](int x, int z, int way) {
        float& here = slopes[land.at(x, z)];
        const float straight = kSteepest * cell, across = 1.414f * straight;
        here = std::min({here, slopes[land.at(x - way, z)] + straight, slopes[land.at(x, z - way)] + straight,
                         slopes[land.at(x - way, z - way)] + across, slopes[land.at(x + way, z - way)] + across});
    };
    for (int z = 0; z < land.rows; ++z)
        for (int x = 0; x < land.columns; ++x) climb(x, z, 1);
    for (int z = land.rows; z-- > 0;)
        for (int x = land.columns; x-- > 0;) climb(x, z, -1);
    for (size_t i = 0; i < slopes.size(); ++i)
        if (land.heights[i] > slopes[i] + kLowestBridge) land.known[i] = 0;
}

// Half as fine, from the means of what is known.
Level coarser(const Level& fine) {
    Level coarse((fine.columns + 1) / 2, (fine.rows + 1) / 2);
    for (int z = 0; z < coarse.rows; ++z)
        for (int x = 0; x < coarse.columns; ++x) {
            float sum = 0;
            int count = 0;
            for (int k = 0; k < 4; ++k) {
                const int column = 2 * x + k % 2, row = 2 * z + k / 2;
                if (column >= fine.columns || row >= fine.rows || !fine.known[fine.at(column, row)]) continue;
                sum += fine.heights[fine.at(column, row)];
                ++count;
            }
            coarse.known[coarse.at(x, z)] = count > 0;
            coarse.heights[coarse.at(x, z)] = count > 0 ? sum / float(count) : 0;
        }
    return coarse;
}

// Draws what is not known tight between the rest, like a skin.
void smoothen(Level& land) {
    constexpr int kTimes = 16;  // the coarser levels have done the rest
    std::vector<float> next = land.heights;
    for (int pass = 0; pass < kTimes; ++pass) {
        inParallel(size_t(land.rows), [&](size_t row) {
            for (int x = 0, z = int(row); x < land.columns; ++x) {
                const size_t i = land.at(x, z);
                if (land.known[i]) continue;
                const std::vector<float>& h = land.heights;
                next[i] = (h[land.at(x - 1, z)] + h[land.at(x + 1, z)] + h[land.at(x, z - 1)] + h[land.at(x, z + 1)]) / 4;
            }
        });
        std::swap(land.heights, next);
    }
}

void fillGaps(Level& land) {
    if (land.columns < 2 && land.rows < 2) return;
    Level coarse = coarser(land);
    fillGaps(coarse);
    for (int z = 0; z < land.rows; ++z)
        for (int x = 0; x < land.columns; ++x) {
            if (land.known[land.at(x, z)]) continue;
            // The middle of four fine samples is a coarse one's place.
            const int left = (x + 1) / 2 - 1, above = (z + 1) / 2 - 1;
            const float u = x % 2 ? 0.25f : 0.75f, v = z % 2 ? 0.25f : 0.75f;
            const auto h = [&](int dx, int dz) { return coarse.heights[coarse.at(left + dx, above + dz)]; };
            land.heights[land.at(x, z)] = glm::mix(glm::mix(h(0, 0), h(1, 0), u), glm::mix(h(0, 1), h(1, 1), u), v);
        }
    smoothen(land);
}

}  // namespace

void groundFromRoads(Network& map) {
    constexpr float kLevel = 0.05f;  // m
    GeoCache built;
    built.gpu = false;
    built.update(map);
    Level land = lowestSurfaces(map, built);
    const auto isFlat = [&](size_t i) { return !land.known[i] || std::abs(land.heights[i] + kGroundGap) < kLevel; };
    size_t uneven = 0;
    while (uneven < land.known.size() && isFlat(uneven)) ++uneven;
    if (uneven == land.known.size()) return;

    dropBridges(land, map.terrain.cell);
    fillGaps(land);
    std::ranges::copy(land.heights, map.terrain.mutableData());
    map.terrain.updateBounds();

    std::vector<uint32_t> roads;
    for (const Road& road : map.roads) roads.push_back(road.id);
    GroundShape shape;
    shape.highestFill = kSlabDepth + 1;  // from there on piers carry a road
    shapeGround(map, built, roads, shape);
}
