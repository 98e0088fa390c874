#include "geometry/water_on_land.h"

#include <algorithm>
#include <cmath>

#include "model/terrain_grid.h"
#include "model/terrain_water.h"

namespace {

bool reachesEdge(const Terrain& terrain, const std::vector<size_t>& samples) {
    const int columns = terrain.resX, rows = terrain.resZ;
    return std::ranges::any_of(samples, [&](size_t sample) {
        const int column = int(sample % columns), row = int(sample / columns);
        return column == 0 || row == 0 || column == columns - 1 || row == rows - 1;
    });
}

// Gives a lake the height of the land that took its place, and its bed again.
void layLake(Terrain& land, const Terrain& before, const std::vector<size_t>& samples, bool hangs) {
    constexpr size_t kSmallest = 12;     // samples; pieces of rivers are smaller
    constexpr double kMostHidden = 0.4;  // of its surface
    constexpr float kLevel = 3;          // m from the lower places to the higher ones
    const float level = (*land.water)[samples.front()];
    std::vector<size_t> bed;
    for (const size_t i : samples)
        if (groundAt(before, i) < level) bed.push_back(i);
    if (bed.size() < kSmallest || reachesEdge(land, samples)) return;
    std::vector<float> heights;
    for (const size_t i : bed) heights.push_back(groundAt(land, i));
    std::ranges::sort(heights);
    const auto hidden = heights.end() - std::ranges::lower_bound(heights, level);
    const float low = heights[heights.size() / 10], high = heights[heights.size() * 9 / 10];
    if ((!hangs && double(hidden) < kMostHidden * double(bed.size())) || high - low > kLevel) return;
    float *ground = land.mutableData(), *water = land.mutableWater();
    for (const size_t i : bed) ground[i] = std::min(ground[i], low - (level - groundAt(before, i)));
    for (const size_t i : samples) water[i] = low;
}

}  // namespace

void takeWaterAlong(Terrain& land, const Terrain& before, const std::vector<uint8_t>& moved) {
    if (!land.water) return;
    const Terrain held = withoutHangingWater(land);
    eachLevelWater(land, [&](const std::vector<size_t>& samples) {
        double rise = 0;
        size_t count = 0;
        for (const size_t i : samples)
            if (!moved.empty() && moved[i]) rise += groundAt(land, i) - groundAt(before, i), ++count;
        if (2 * count <= samples.size()) return layLake(land, before, samples, std::isnan((*held.water)[samples.front()]));
        float* water = land.mutableWater();
        for (const size_t i : samples) water[i] += float(rise / double(count));
    });
    land.updateBounds();
}
