#include "geometry/tunnel_cover.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <glm/common.hpp>
#include <unordered_map>
#include <vector>

#include "geometry/cuttings.h"
#include "geometry/road_bodies.h"
#include "geometry/road_ground.h"
#include "geometry/tunnel_shape.h"
#include "model/ids.h"
#include "model/terrain_grid.h"

namespace {

constexpr float kCover = 0.25f;               // m of ground over the crown
constexpr float kMostLaid = 2, kBare = 3.5f;  // m of ground that is missing there: up to the one all is laid, from the other none
constexpr float kSideSlope = 0.4f;            // m per m, down from the crown to both sides
constexpr float kReach = kBare / kSideSlope + 6;  // m from the axis

// How far the ground over a tube lies below that over its crown, so many metres beside it.
float fallBeside(float distance, float radius) {
    const float bend = radius * kSideSlope / std::sqrt(1 + kSideSlope * kSideSlope), round = std::min(distance, bend);
    return radius - std::sqrt(radius * radius - round * round) + kSideSlope * (distance - round);
}

// The heights that the samples over a tube should have at least.
template <class Visit>
void forSamplesOver(const Terrain& terrain, const TunnelShape& tube, const Visit& visit) {
    const float radius = tube.radius + kTubeWall;
    std::vector<glm::vec2> line;
    std::vector<float> missing;
    for (const glm::vec3& at : tube.axis) {
        line.push_back(inPlan(at));
        missing.push_back(at.y + radius + kCover - terrain.heightAt(at.x, at.z));
    }
    forSamplesAlong(terrain, line, kReach, [&](size_t sample, const glm::vec2&, float distance, float place) {
        const size_t i = std::min(size_t(place), line.size() - 2);
        const float t = place - float(i), lacks = glm::mix(missing[i], missing[i + 1], t);
        const float share = std::clamp((kBare - lacks) / (kBare - kMostLaid), 0.f, 1.f);
        const float ground = groundAt(terrain, sample);
        const float wanted = glm::mix(tube.axis[i].y, tube.axis[i + 1].y, t) + radius + kCover - fallBeside(distance, radius);
        if (share > 0 && wanted > ground) visit(sample, glm::mix(ground, wanted, share));
    });
}

// The middle one of a sample's height and those around it.
float usualAround(const Terrain& terrain, size_t sample) {
    const int x = int(sample % terrain.resX), z = int(sample / terrain.resX);
    std::array<float, 9> heights;
    for (int k = 0; k < 9; ++k) {
        const int column = std::clamp(x + k % 3 - 1, 0, terrain.resX - 1), row = std::clamp(z + k / 3 - 1, 0, terrain.resZ - 1);
        heights[k] = groundAt(terrain, size_t(row) * terrain.resX + column);
    }
    std::ranges::nth_element(heights, heights.begin() + 4);
    return heights[4];
}

// Between roads that were laid on both sides, what is left of the hill over a tunnel can stand as a thin ridge: it goes down to
// the ground around it, as far as the tube lets it.
void lowerRidges(Terrain& terrain, const std::vector<TunnelShape>& tunnels) {
    constexpr int kPasses = 4;      // each takes a sample off both sides
    constexpr float kRidge = 0.5f;  // m for each between two samples
    for (int pass = 0; pass < kPasses; ++pass) {
        std::unordered_map<size_t, float> lowered;
        for (const TunnelShape& tube : tunnels) {
            if (tube.axis.size() < 2) continue;
            std::vector<glm::vec2> line;
            for (const glm::vec3& at : tube.axis) line.push_back(inPlan(at));
            const float radius = tube.radius + kTubeWall;
            forSamplesAlong(terrain, line, radius + terrain.cell, [&](size_t sample, const glm::vec2&, float, float place) {
                const float ground = groundAt(terrain, sample), usual = usualAround(terrain, sample);
                if (ground - usual < kRidge * terrain.cell) return;
                const size_t i = std::min(size_t(place), tube.axis.size() - 2);
                const float crown = std::max(tube.axis[i].y, tube.axis[i + 1].y) + radius + kCover;
                float& height = lowered.try_emplace(sample, usual).first->second;
                height = std::max(height, std::min(crown, ground));
            });
        }
        if (lowered.empty()) return;
        float* heights = terrain.mutableData();
        for (const auto& [sample, height] : lowered) heights[sample] = height;
    }
}

}  // namespace

void coverTunnels(Network& map, const GeoCache& built) {
    Terrain& terrain = map.terrain;
    lowerRidges(terrain, built.tunnels);
    std::unordered_map<size_t, float> raised;
    for (const TunnelShape& tube : built.tunnels)
        if (tube.axis.size() > 1)
            forSamplesOver(terrain, tube, [&](size_t sample, float height) {
                float& best = raised.try_emplace(sample, height).first->second;
                best = std::max(best, height);
            });
    if (raised.empty()) return terrain.updateBounds();

    const Network::IndexScope index(map);
    const std::vector<Cutting> cuttings = findCuttings(built, map);
    const RoadBodies bodies(map, built, cuttings);
    const auto keepFree = [&](const RoadBody& body) {
        forSamplesUnder(terrain, body, [&](size_t sample, float height, Lie lie) {
            const auto found = raised.find(sample);
            if (found == raised.end() || lie == Lie::Buried || lie == Lie::Sunken) return;
            found->second = std::min(found->second, std::max(height - kGroundGap, groundAt(terrain, sample)));
        });
    };
    const auto eachOver = [&](const BoxGrid& boxes, const auto& visit) {
        Ids near;
        for (const TunnelShape& tube : built.tunnels) {
            append(near, boxes.touching({tube.boxMin.x - kReach, 0, tube.boxMin.y - kReach},
                                        {tube.boxMax.x + kReach, 0, tube.boxMax.y + kReach}));
        }
        tidy(near);
        for (const uint32_t id : near) visit(id);
    };
    eachOver(built.roadBoxes, [&](uint32_t road) { keepFree(bodies.road(road)); });
    eachOver(built.nodeBoxes, [&](uint32_t node) { keepFree(bodies.node(node)); });
    float* heights = terrain.mutableData();
    for (const auto& [sample, height] : raised) heights[sample] = height;
    terrain.updateBounds();
}
