#include "formats/terrain/elevation.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/vec2.hpp>
#include <glm/vector_relational.hpp>

#include "geometry/fill_heights.h"
#include "model/terrain_grid.h"

namespace {

// The model's heights where the ground has samples.
PartialHeights heightsOn(const Terrain& terrain, const ElevationModel& model) {
    PartialHeights heights(terrain.resX, terrain.resZ);
    const Raster& raster = *model.raster;
    const std::array<double, 6>& a = model.affine;
    const double det = a[1] * a[5] - a[4] * a[2];
    if (raster.heights.empty() || !(std::abs(det) >= 1e-12)) return heights;
    // Tiles lie edge to edge, and ground that none of them gave its height would stand between them as a wall.
    constexpr double kBorder = 0.6;  // pixels beyond the outermost middles: half a pixel, and what rounding takes
    const glm::dvec2 last(raster.width - 1, raster.height - 1);
    for (int i = 0; i < terrain.resZ; ++i)
        for (int j = 0; j < terrain.resX; ++j) {
            const double dx = terrain.originX + j * terrain.cell - a[0], dz = terrain.originZ + i * terrain.cell - a[3];
            // Counted from the middle of the first pixel.
            const glm::dvec2 place((dx * a[5] - dz * a[2]) / det - 0.5, (dz * a[1] - dx * a[4]) / det - 0.5);
            const glm::dvec2 inside = glm::clamp(place, glm::dvec2(0), last);
            if (!glm::all(glm::lessThan(glm::abs(place - inside), glm::dvec2(kBorder)))) continue;
            const int column = int(inside.x), row = int(inside.y);
            const int right = std::min(raster.width - 1, column + 1), below = std::min(raster.height - 1, row + 1);
            const auto height = [&](int c, int r) { return raster.heights[size_t(r) * raster.width + c]; };
            const float fx = float(inside.x - column), fy = float(inside.y - row);
            const float h = (height(column, row) * (1 - fx) + height(right, row) * fx) * (1 - fy) +
                            (height(column, below) * (1 - fx) + height(right, below) * fx) * fy;
            if (std::isnan(h)) continue;  // one of the four has no data
            heights.heights[heights.at(j, i)] = h + model.heightOffset;
            heights.known[heights.at(j, i)] = 1;
        }
    return heights;
}

void lay(const PartialHeights& heights, PartialHeights& land) {
    for (size_t i = 0; i < land.known.size(); ++i)
        if (heights.known[i]) land.heights[i] = heights.heights[i], land.known[i] = 1;
}

// Whether the ground has these heights where they are known, or where they aren't, but for what roads have changed.
bool isGround(const Terrain& terrain, const PartialHeights& land, const std::vector<float>& heights, bool known) {
    constexpr float kSame = 1;     // m
    constexpr double kMost = 0.7;  // of the samples
    size_t same = 0, all = 0;
    for (size_t i = 0; i < heights.size(); ++i) {
        if ((land.known[i] != 0) != known) continue;
        ++all;
        same += std::abs(groundAt(terrain, i) - heights[i]) < kSame;
    }
    return double(same) >= kMost * double(all);
}

// What the ground has from these models.
PartialHeights laidSoFar(const Terrain& terrain, const std::vector<ElevationModel>& models) {
    PartialHeights land(terrain.resX, terrain.resZ);
    for (const ElevationModel& model : models) {
        const PartialHeights its = heightsOn(terrain, model);
        if (isGround(terrain, its, its.heights, true)) lay(its, land);
    }
    return land;
}

// The ground without its roads, if it goes on from the edge of these heights.
std::optional<Terrain> bareGround(const Terrain& terrain, const PartialHeights& land) {
    if (std::ranges::count(land.known, 1) == 0) return std::nullopt;
    PartialHeights wide = land;
    fillGaps(wide);
    if (!isGround(terrain, land, wide.heights, false)) return std::nullopt;
    Terrain bare = terrain;
    std::ranges::copy(wide.heights, bare.mutableData());
    return bare;
}

// Whether what models leave out is level, but for the dams and cuts of some roads.
bool isLevelBeside(const PartialHeights& land, const Terrain& terrain) {
    constexpr float kSame = 0.1f;  // m
    constexpr double kMost = 0.8;  // of the samples
    std::vector<float> beside;
    for (size_t i = 0; i < land.known.size(); ++i)
        if (!land.known[i]) beside.push_back(groundAt(terrain, i));
    if (beside.empty()) return false;
    const auto middle = beside.begin() + beside.size() / 2;
    std::nth_element(beside.begin(), middle, beside.end());
    const auto same = std::ranges::count_if(beside, [usual = *middle](float h) { return std::abs(h - usual) < kSame; });
    return double(same) > kMost * double(beside.size());
}

}  // namespace

int applyElevation(Terrain& terrain, const ElevationModel& model, const std::vector<ElevationModel>& others,
                   std::optional<Terrain>* bare) {
    const PartialHeights heights = heightsOn(terrain, model);
    const auto written = std::ranges::count(heights.known, 1);
    if (written == 0) return 0;
    std::vector<ElevationModel> models = others;
    models.push_back(model);
    PartialHeights land = laidSoFar(terrain, models);
    std::optional<Terrain> before = bareGround(terrain, land);
    const std::vector<uint8_t> laid = land.known;
    lay(heights, land);
    const bool goesOn = before || isLevelBeside(land, terrain);
    if (goesOn) fillGaps(land);
    float* ground = terrain.mutableData();
    for (size_t i = 0; i < laid.size(); ++i)
        if (heights.known[i] || (goesOn && !laid[i])) ground[i] = land.heights[i];
    terrain.updateBounds();
    if (bare) *bare = std::move(before);
    return int(written);
}
