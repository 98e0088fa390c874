#include "formats/terrain/elevation.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/vec2.hpp>
#include <glm/vector_relational.hpp>
#include <optional>
#include <utility>

#include "geometry/bare_ground.h"
#include "geometry/fill_heights.h"
#include "geometry/road_net.h"
#include "geometry/roads_on_land.h"
#include "geometry/water_on_land.h"
#include "model/terrain_grid.h"

namespace {

// Where places of the map lie on a model, in pixels from the middle of the first one.
class Pixels {
public:
    explicit Pixels(const ElevationModel& model)
        : a_(model.affine), det_(a_[1] * a_[5] - a_[4] * a_[2]), last_(model.raster->width - 1, model.raster->height - 1) {}

    bool any() const { return last_.x >= 0 && std::abs(det_) >= 1e-12; }

    // Nothing beside the model.
    std::optional<glm::dvec2> at(const glm::dvec2& p) const {
        // Tiles lie edge to edge, and ground that none of them gave its height would stand between them as a wall.
        constexpr double kBorder = 0.6;  // pixels beyond the outermost middles: half a pixel, and what rounding takes
        const double dx = p.x - a_[0], dz = p.y - a_[3];
        const glm::dvec2 place((dx * a_[5] - dz * a_[2]) / det_ - 0.5, (dz * a_[1] - dx * a_[4]) / det_ - 0.5);
        const glm::dvec2 inside = glm::clamp(place, glm::dvec2(0), last_);
        if (!glm::all(glm::lessThan(glm::abs(place - inside), glm::dvec2(kBorder)))) return std::nullopt;
        return inside;
    }

private:
    const std::array<double, 6>& a_;
    double det_;
    glm::dvec2 last_;
};

glm::dvec2 placeOf(const Terrain& terrain, int column, int row) {
    return {terrain.originX + column * terrain.cell, terrain.originZ + row * terrain.cell};
}

// The model's heights where the ground has samples.
PartialHeights heightsOn(const Terrain& terrain, const ElevationModel& model) {
    PartialHeights heights(terrain.resX, terrain.resZ);
    const Raster& raster = *model.raster;
    const Pixels pixels(model);
    if (raster.heights.empty() || !pixels.any()) return heights;
    for (int i = 0; i < terrain.resZ; ++i)
        for (int j = 0; j < terrain.resX; ++j) {
            const std::optional<glm::dvec2> pixel = pixels.at(placeOf(terrain, j, i));
            if (!pixel) continue;
            const glm::dvec2& inside = *pixel;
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

// Samples that the model knows nothing of, but that lie among its heights: a lake, as a rule.
std::vector<uint8_t> holesIn(const Terrain& terrain, const ElevationModel& model, const PartialHeights& land) {
    const Pixels pixels(model);
    std::vector<uint8_t> holes(land.known.size());
    std::vector<size_t> beside;
    for (size_t i = 0; i < holes.size(); ++i) {
        if (land.known[i]) continue;
        holes[i] = pixels.at(placeOf(terrain, int(i % terrain.resX), int(i / terrain.resX))).has_value();
        if (!holes[i]) beside.push_back(i);
    }
    while (!beside.empty()) {
        const size_t sample = beside.back();
        beside.pop_back();
        eachNeighbour(terrain, sample, [&](size_t next) {
            if (holes[next]) beside.push_back(next);
            holes[next] = 0;
        });
    }
    return holes;
}

void addHeights(const PartialHeights& heights, PartialHeights& land) {
    for (size_t i = 0; i < land.known.size(); ++i)
        if (heights.known[i]) land.heights[i] = heights.heights[i], land.known[i] = 1;
}

constexpr float kSameLand = 1;       // m
constexpr double kMostOfLand = 0.7;  // of the samples: roads and people have changed the others

// How much higher these heights lie than the ground, if most of it has the same hills.
std::optional<float> riseOver(const Terrain& terrain, const PartialHeights& heights, float alike, double most) {
    std::vector<float> rises;
    for (size_t i = 0; i < heights.known.size(); ++i)
        if (heights.known[i]) rises.push_back(heights.heights[i] - groundAt(terrain, i));
    if (rises.empty()) return std::nullopt;
    const auto middle = rises.begin() + rises.size() / 2;
    std::nth_element(rises.begin(), middle, rises.end());
    const auto same =
        std::ranges::count_if(rises, [alike, usual = *middle](float rise) { return std::abs(rise - usual) < alike; });
    if (double(same) < most * double(rises.size())) return std::nullopt;
    return *middle;
}

bool isLaid(const Terrain& terrain, const PartialHeights& heights) {
    return std::abs(riseOver(terrain, heights, kSameLand, kMostOfLand).value_or(INFINITY)) < kSameLand;
}

// What the ground has from these models.
PartialHeights laidSoFar(const Terrain& terrain, const std::vector<ElevationModel>& models) {
    PartialHeights land(terrain.resX, terrain.resZ);
    for (const ElevationModel& model : models)
        if (const PartialHeights its = heightsOn(terrain, model); isLaid(terrain, its)) addHeights(its, land);
    return land;
}

// The ground without its roads and what people shaped, if it goes on from the edge of these heights.
std::optional<Terrain> bareGround(const Terrain& terrain, const PartialHeights& land) {
    if (std::ranges::count(land.known, 1) == 0) return std::nullopt;
    PartialHeights wide = land;
    fillGaps(wide);
    size_t same = 0, beside = 0;
    for (size_t i = 0; i < land.known.size(); ++i) {
        if (land.known[i]) continue;
        ++beside;
        same += std::abs(groundAt(terrain, i) - wide.heights[i]) < kSameLand;
    }
    if (double(same) < kMostOfLand * double(beside)) return std::nullopt;
    Terrain bare = terrain;
    std::ranges::copy(wide.heights, bare.mutableData());
    return bare;
}

// The same for ground that no model has shaped: if it is level beside these heights.
std::optional<Terrain> levelGround(const Terrain& terrain, const PartialHeights& land) {
    constexpr float kSame = 0.1f;  // m
    constexpr double kMost = 0.8;  // of the samples
    std::vector<float> beside;
    for (size_t i = 0; i < land.known.size(); ++i)
        if (!land.known[i]) beside.push_back(groundAt(terrain, i));
    if (beside.empty()) return std::nullopt;
    const auto middle = beside.begin() + beside.size() / 2;
    std::nth_element(beside.begin(), middle, beside.end());
    const float level = *middle;
    const auto same = std::ranges::count_if(beside, [level](float h) { return std::abs(h - level) < kSame; });
    if (double(same) <= kMost * double(beside.size())) return std::nullopt;
    Terrain bare = terrain;
    float* heights = bare.mutableData();
    for (size_t i = 0; i < land.known.size(); ++i)
        if (!land.known[i]) heights[i] = level;
    return bare;
}

// The hills and hollows that people shaped on the bare ground: how far it stands out there, but for the dams and cuts of roads.
std::vector<float> shapedByHand(const Terrain& terrain, const Terrain& bare, const RoadNet& roads) {
    Terrain shape = terrain;
    float* heights = shape.mutableData();
    for (size_t i = 0; i < shape.heights->size(); ++i) heights[i] -= groundAt(bare, i);
    // Banks are as wide as a road stands above or below the ground beside them.
    const auto banks = [&](const glm::vec2& a, const glm::vec2& b, float halfWidth) {
        constexpr float kUsual = 12, kBeyond = 40;  // m
        const glm::vec2 middle = (a + b) / 2.f, along = b - a;
        const glm::vec2 aside = glm::vec2(-along.y, along.x) * ((halfWidth + kBeyond) / std::max(glm::length(along), 0.01f));
        const auto at = [&](const glm::vec2& p) { return shape.heightAt(p.x, p.y); };
        const float climb = std::max(std::abs(at(middle) - at(middle + aside)), std::abs(at(middle) - at(middle - aside)));
        return bankWidth(kUsual, climb);
    };
    PartialHeights hills = besideRoads(shape, roads, banks);
    hills.heights = *shape.heights;
    fillGaps(hills);
    return std::move(hills.heights);
}

// Ground of quite another height would stand in a model's holes as pits and towers.
void closeHoles(Terrain& terrain, const std::vector<uint8_t>& holes, PartialHeights land) {
    constexpr float kOther = 10;  // m
    const auto count = std::ranges::count(holes, 1);
    if (count == 0) return;
    fillGaps(land);
    float* ground = terrain.mutableData();
    std::ptrdiff_t off = 0;
    for (size_t i = 0; i < holes.size(); ++i) off += holes[i] && std::abs(ground[i] - land.heights[i]) > kOther;
    for (size_t i = 0; 2 * off > count && i < holes.size(); ++i)
        if (holes[i]) ground[i] = land.heights[i];
}

// The last model is the new one, with these heights. Returns the ground as it was before roads shaped it, where the models tell.
std::optional<Terrain> lay(const PartialHeights& heights, const std::vector<ElevationModel>& models, const RoadNet& roads,
                           Terrain& terrain) {
    PartialHeights land = laidSoFar(terrain, models);
    std::optional<Terrain> bare = bareGround(terrain, land);
    const std::vector<uint8_t> laid = land.known;
    addHeights(heights, land);
    const Terrain before = terrain;
    const std::optional<Terrain> from = bare ? bare : levelGround(terrain, land);
    std::vector<uint8_t> goesOn(laid.size());
    if (from) {
        fillGaps(land);
        const std::vector<float> byHand = shapedByHand(terrain, *from, roads);
        float* ground = terrain.mutableData();
        for (size_t i = 0; i < laid.size(); ++i) {
            goesOn[i] = !laid[i] && !heights.known[i];
            if (goesOn[i]) ground[i] = land.heights[i] + byHand[i];
        }
        if (bare) std::ranges::transform(*bare->heights, byHand, bare->mutableData(), std::plus());
    } else {
        closeHoles(terrain, holesIn(terrain, models.back(), land), land);
    }
    float* ground = terrain.mutableData();
    for (size_t i = 0; i < laid.size(); ++i)
        if (heights.known[i]) ground[i] = heights.heights[i];
    terrain.updateBounds();
    takeWaterAlong(terrain, before, goesOn);
    return bare;
}

// How much higher the whole ground is to lie, where it has all its hills from the models, and these have another height now.
float riseOfAll(const Terrain& terrain, ElevationModel model, std::vector<ElevationModel> others) {
    constexpr float kExactly = 0.01f;   // m: level land is like other level land, but not to the centimetre
    constexpr double kUntouched = 0.3;  // of the samples
    const auto riseOf = [&](const ElevationModel& each) {
        return riseOver(terrain, heightsOn(terrain, each), kExactly, kUntouched);
    };
    const float rise = riseOf(model).value_or(0);
    if (std::abs(rise) < kExactly) return 0;
    for (ElevationModel& other : others) {
        if (std::abs(riseOf(other).value_or(rise)) < kExactly) return 0;  // only this one was changed
        other.heightOffset -= rise;
    }
    model.heightOffset -= rise;
    others.push_back(std::move(model));
    return bareGround(terrain, laidSoFar(terrain, others)) ? rise : 0;
}

void raise(Network& map, float rise, bool withRoads) {
    if (withRoads) return map.translate({0, rise, 0});
    Network ground;
    std::swap(ground.terrain, map.terrain);
    ground.translate({0, rise, 0});
    std::swap(ground.terrain, map.terrain);
}

}  // namespace

int applyElevation(Network& map, const ElevationModel& model, const std::vector<ElevationModel>& others, bool placeRoads) {
    const PartialHeights heights = heightsOn(map.terrain, model);
    const auto written = std::ranges::count(heights.known, 1);
    if (written == 0) return 0;
    if (const float rise = riseOfAll(map.terrain, model, others); rise != 0) raise(map, rise, placeRoads);
    std::vector<ElevationModel> models = others;
    models.push_back(model);
    Terrain land = map.terrain;
    const std::optional<Terrain> bare = lay(heights, models, roadNet(map), land);
    if (placeRoads)
        layOnLand(map, std::move(land), bare);
    else
        map.terrain = std::move(land);
    return int(written);
}

std::optional<ElevationModel> modelOfGround(const Terrain& terrain, const ElevationModel& model) {
    const PartialHeights heights = heightsOn(terrain, model);
    if (!isLaid(terrain, heights)) return std::nullopt;
    SampleBox box{terrain.resX, terrain.resZ, -1, -1};
    const SampleBox all{0, 0, terrain.resX - 1, terrain.resZ - 1};
    forSamples(terrain, all, [&](size_t i, const glm::vec2&) {
        const int column = int(i % terrain.resX), row = int(i / terrain.resX);
        if (heights.known[i])
            box = {std::min(box.x0, column), std::min(box.z0, row), std::max(box.x1, column), std::max(box.z1, row)};
    });
    Raster raster;
    raster.width = box.x1 - box.x0 + 1;
    raster.height = box.z1 - box.z0 + 1;
    forSamples(terrain, box, [&](size_t i, const glm::vec2&) {
        raster.heights.push_back(heights.known[i] ? heights.heights[i] - model.heightOffset : NAN);
    });
    const double cell = terrain.cell, left = terrain.originX + (box.x0 - 0.5) * cell,
                 top = terrain.originZ + (box.z0 - 0.5) * cell;
    return ElevationModel{std::make_shared<Raster>(std::move(raster)), {left, cell, 0, top, 0, cell}, model.heightOffset};
}
