#include "model/terrain_templates.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <glm/common.hpp>
#include <limits>
#include <random>
#include <system_error>
#include <thread>
#include <vector>

#include "model/plane.h"
#include "model/terrain_grid.h"
#include "model/terrain_noise.h"
#include "model/terrain_water.h"

namespace {

constexpr float kNoLevel = std::numeric_limits<float>::quiet_NaN();
constexpr float kSeaLevel = 0;

struct TemplateInfo {
    const char *name, *description;
};

constexpr TemplateInfo kTemplates[] = {
    {"Flat", "A level plane at height 0."},
    {"Water", "Open water: a sea covering the whole map over an uneven sea floor."},
    {"Plains", "Mostly level land with gentle, low undulations."},
    {"Hills", "Rolling hills, 10-30 m high, with softly rounded tops."},
    {"Mountains", "Ridged mountains up to ~150 m with valleys and foothills."},
    {"Islands", "Land masses and islands rising out of the sea."},
    {"Lakes", "Rolling land with several lakes filling the lowest ground."},
    {"River valley", "Hills with a winding river carved across the map."},
};
static_assert(std::size(kTemplates) == kMapTemplateCount);

const TemplateInfo& info(MapTemplate value) { return kTemplates[std::clamp(int(value), 0, kMapTemplateCount - 1)]; }

// Calls visit(index, position) for every sample, on all cores: a large map has millions of them.
template <class Visit>
void forAllSamples(const Terrain& terrain, Visit visit) {
    constexpr int kFewestRows = 64;  // per thread; a preview is done before a thread has started
    const int cores = int(std::thread::hardware_concurrency());
    const int threads = std::clamp(terrain.resZ / kFewestRows, 1, std::max(1, cores));
    const auto part = [&](int i) {
        const int first = int(int64_t(terrain.resZ) * i / threads), end = int(int64_t(terrain.resZ) * (i + 1) / threads);
        forSamples(terrain, {0, first, terrain.resX - 1, end - 1}, visit);
    };
    std::vector<std::jthread> others;
    int shared = 1;
    try {
        for (; shared < threads; ++shared) others.emplace_back(part, shared);
    } catch (const std::system_error&) {  // the system gives no more of them
    }
    for (int i = shared; i < threads; ++i) part(i);
    part(0);
}

// One landscape in the making. The order of the draws is part of each template: another order gives another landscape.
class Landscape {
public:
    Landscape(Terrain& terrain, uint32_t seed) : terrain_(terrain), seed_(seed), generator_(seed) {
        offset_.x = draw(-5000, 5000);
        offset_.y = draw(-5000, 5000);
        warp_ = draw(0.3f, 0.9f);
    }

    // Each shapes the heights and returns the level of its standing water.
    float sea();
    float plains();
    float hills(float lowest, float highest);
    float mountains();
    float islands();
    float lakes();
    float riverValley();

private:
    // Spelled out, because standard libraries differ in how they draw floats.
    float draw(float lo, float hi) { return (hi - lo) * (float(generator_()) * 0x1p-32f) + lo; }

    // Sets every height to shape(p, q): the sample's place in metres, and the same scaled and warped.
    template <class Shape>
    void shape(float scale, Shape shape) {
        float* heights = terrain_.mutableData();
        forAllSamples(terrain_, [&](size_t index, const glm::vec2& pos) {
            const glm::vec2 place = pos + offset_;
            heights[index] = shape(place, warpDomain(place.x / scale, place.y / scale, seed_, warp_));
        });
    }

    std::vector<glm::vec2> riverPoints();
    void carveValley(const std::vector<glm::vec2>& river, float width);

    Terrain& terrain_;
    uint32_t seed_;
    std::mt19937 generator_;
    glm::vec2 offset_;
    float warp_;
};

float Landscape::sea() {
    const float depth = draw(6, 14), amplitude = draw(1.5f, 4);
    shape(180, [&](const glm::vec2&, const glm::vec2& q) { return fbm(q.x, q.y, seed_, 4) * amplitude - depth; });
    return kSeaLevel;
}

float Landscape::plains() {
    const float amplitude = draw(2, 5), scale = draw(250, 450);
    shape(scale, [&](const glm::vec2& place, const glm::vec2& q) {
        const float detail = fbm(place.x / 40, place.y / 40, seed_ + 3, 2);
        return 0.25f * detail + (0.5f * fbm(q.x, q.y, seed_, 4) + 0.5f) * amplitude;
    });
    return kNoLevel;
}

float Landscape::hills(float lowest, float highest) {
    const float amplitude = draw(lowest, highest), scale = draw(160, 320);
    shape(scale, [&](const glm::vec2&, const glm::vec2& q) {
        const float k = 0.5f * fbm(q.x, q.y, seed_, 5) + 0.5f;
        return k * k * amplitude * 1.4f;
    });
    return kNoLevel;
}

float Landscape::mountains() {
    const float amplitude = draw(90, 160), scale = draw(350, 600);
    shape(scale, [&](const glm::vec2&, const glm::vec2& q) {
        const float mask = std::clamp(0.9f * fbm(0.5f * q.x, 0.5f * q.y, seed_ + 5, 3) + 0.6f, 0.f, 1.f);
        const float foothills = fbm(2 * q.x, 2 * q.y, seed_ + 9, 3);
        return ridgedNoise(q.x, q.y, seed_) * amplitude * mask + (0.5f * foothills + 0.5f) * 8;
    });
    return kNoLevel;
}

float Landscape::islands() {
    const float amplitude = draw(18, 35), scale = draw(220, 420), bias = draw(-0.15f, 0.1f);
    shape(scale, [&](const glm::vec2&, const glm::vec2& q) {
        const float v = fbm(q.x, q.y, seed_, 5) + bias;
        return v > 0 ? std::pow(v, 1.3f) * amplitude : 0.6f * v * amplitude - 0.5f;
    });
    return kSeaLevel;
}

float Landscape::lakes() {
    hills(8, 16);
    std::vector<float> sorted = *terrain_.heights;
    if (sorted.empty()) return 0;
    const float wetShare = draw(0.1f, 0.22f);
    const size_t index = std::min(sorted.size() - 1, size_t(wetShare * sorted.size()));
    std::nth_element(sorted.begin(), sorted.begin() + index, sorted.end());
    return sorted[index];
}

float Landscape::riverValley() {
    hills(8, 16);
    const std::vector<glm::vec2> river = riverPoints();
    const float width = draw(10, 22);
    carveValley(river, width);
    terrain_.updateBounds();
    const float depth = draw(1.5f, 3);
    waterRiver(terrain_, riverCourse(river), width, depth, 0.8f * width);
    return kNoLevel;
}

// From one edge of the map to the opposite one, in bends.
std::vector<glm::vec2> Landscape::riverPoints() {
    constexpr int kSteps = 24;
    const bool alongZ = draw(0, 1) >= 0.5f;
    const float start = draw(0.25f, 0.75f), end = draw(0.25f, 0.75f), meander = draw(0.06f, 0.16f);
    const float x0 = terrain_.originX, x1 = x0 + (terrain_.resX - 1) * terrain_.cell;
    const float z0 = terrain_.originZ, z1 = z0 + (terrain_.resZ - 1) * terrain_.cell;

    std::vector<glm::vec2> river;
    for (int i = 0; i <= kSteps; ++i) {
        const float t = float(i) / kSteps;
        const float bend = fbm(3 * t + 0.001f * offset_.x, 0.001f * offset_.y + 0.5f, seed_ + 31, 3);
        const float across = std::clamp(glm::mix(start, end, t) + 2 * meander * bend, 0.08f, 0.92f);
        river.push_back(alongZ ? glm::vec2(glm::mix(x0, x1, across), glm::mix(z0, z1, t))
                               : glm::vec2(glm::mix(x0, x1, t), glm::mix(z0, z1, across)));
    }
    return river;
}

// Lowers the hills towards the river, so that it does not run through a canyon.
void Landscape::carveValley(const std::vector<glm::vec2>& river, float width) {
    const float reach = 5 * width;
    float* heights = terrain_.mutableData();
    forAllSamples(terrain_, [&](size_t index, const glm::vec2& pos) {
        float distance = 1e30f;
        for (size_t i = 1; i < river.size(); ++i)
            distance = std::min(distance, nearestOnSegment(river[i - 1], river[i], pos).distance);
        const float d = distance / reach;
        heights[index] *= 1 - 0.85f * std::exp(-d * d);
    });
}

// Water wherever the level covers a sample or one next to it, so that the surface meets the shore.
void fillTo(Terrain& terrain, float level) {
    const float* heights = terrain.mutableData();
    float* water = terrain.mutableWater();
    const auto covered = [&](int column, int row) {
        for (int z = std::max(row - 1, 0); z <= std::min(row + 1, terrain.resZ - 1); ++z)
            for (int x = std::max(column - 1, 0); x <= std::min(column + 1, terrain.resX - 1); ++x)
                if (level > heights[size_t(z) * terrain.resX + x]) return true;
        return false;
    };
    for (int row = 0; row < terrain.resZ; ++row)
        for (int column = 0; column < terrain.resX; ++column)
            if (covered(column, row)) water[size_t(row) * terrain.resX + column] = level;
}

float shapeLand(Terrain& terrain, MapTemplate value, uint32_t seed) {
    Landscape land(terrain, seed);
    switch (value) {
        case MapTemplate::Water:
            return land.sea();
        case MapTemplate::Plains:
            return land.plains();
        case MapTemplate::Hills:
            return land.hills(14, 30);
        case MapTemplate::Mountains:
            return land.mountains();
        case MapTemplate::Islands:
            return land.islands();
        case MapTemplate::Lakes:
            return land.lakes();
        case MapTemplate::RiverValley:
            return land.riverValley();
        default:
            return kNoLevel;
    }
}

}  // namespace

const char* mapTemplateName(MapTemplate value) { return info(value).name; }

const char* mapTemplateDescription(MapTemplate value) { return info(value).description; }

uint32_t randomSeed() {
    static std::random_device device;
    return device() ^ uint32_t(std::chrono::steady_clock::now().time_since_epoch().count());
}

void applyTemplate(Terrain& terrain, MapTemplate value, uint32_t seed) {
    terrain.heights.reset();
    terrain.water.reset();
    terrain.updateBounds();
    if (value == MapTemplate::Flat) return;

    terrain.mutableData();
    const float level = shapeLand(terrain, value, seed);
    terrain.updateBounds();
    if (!std::isnan(level)) fillTo(terrain, level);
}
