#pragma once
// Roads and junctions as the ground sees them from below: surfaces with a height at every place, and how each lies.

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "geometry/geo_cache.h"
#include "geometry/road_items.h"
#include "model/network.h"
#include "model/plane.h"
#include "model/terrain_grid.h"

// How a part of a road or junction lies to the ground.
enum class Lie : uint8_t {
    OnGround,
    Buried,  // in a tunnel or too deep: its hill stays
    Sunken,  // in a cutting, and so does the ground beside it
    High,    // on piers, or too high above the ground to be carried by it
};

// m of ground over a road, and of air below it, that are still dug away and filled.
struct GroundLimits {
    float deepestCut = INFINITY, highestFill = INFINITY;
};

// Across a road. Lateral places are metres in plan.
struct RoadSection {
    glm::vec2 middle, right;  // of the line; level, of unit length
    float from, to;           // the edges
    float s;                  // station
    float height, slope;      // of the line, and the rise per metre to the right
    Lie lie;                  // up to the next section

    glm::vec2 ahead() const { return {right.y, -right.x}; }
    float heightAt(float lateral) const { return height + slope * lateral; }
};

RoadSection between(const RoadSection& a, const RoadSection& b, float t);

struct SlabTriangle {
    std::array<glm::vec3, 3> corners;
    Lie lie;
};

// The surface of a road between its junctions, or of a junction as it is drawn.
struct RoadBody {
    std::vector<RoadSection> sections;
    std::vector<SlabTriangle> triangles;
};

// Makes them from the map's present geometry. May be asked by several threads at once.
class RoadBodies {
public:
    RoadBodies(const Network& map, const GeoCache& built, const std::vector<Cutting>& cuttings, const GroundLimits& limits = {});

    RoadBody road(uint32_t id) const;
    RoadBody node(uint32_t id) const;

private:
    float mouth(uint32_t road, uint32_t node) const;
    bool inTunnel(uint32_t road, float s) const;
    bool inCutting(uint32_t road, float s) const;
    bool onPiers(uint32_t road, float s) const;
    std::optional<Lie> lieBelowGround(const Node& node, const std::vector<uint32_t>& roads) const;
    void divideAtMouths(uint32_t road, std::vector<RoadSection>& sections) const;
    bool meetsOpenRoad(uint32_t node) const;
    void digThroughRidges(uint32_t road, std::vector<RoadSection>& sections) const;
    void keepFaces(std::vector<RoadSection>& sections, const std::vector<float>& stations, Lie lie) const;
    Lie lieOf(const glm::vec3& p, bool onPiers) const;

    const Network& map_;
    const GeoCache& built_;
    const std::vector<Cutting>& cuttings_;
    GroundLimits limits_;
    RoadItemIndex noItems_;  // what stands on a road does not change its surface
    // By road, from station to station.
    std::unordered_map<uint32_t, std::vector<std::pair<float, float>>> tunnels_;
    std::unordered_map<uint32_t, std::pair<float, float>> onPiers_;
};

// The point of a triangle that is nearest to a place in plan.
glm::vec3 nearestOn(const std::array<glm::vec3, 3>& triangle, const glm::vec2& p);

// A place beside a surface: the samples at the corners of each cell that the surface enters lie this near to its edge.
inline float cellReach(const Terrain& terrain, const glm::vec2& outwards) {
    return terrain.cell * (std::abs(outwards.x) + std::abs(outwards.y));
}

// For threads that write into the same samples in any order: the lowest wins.
inline void lowerTo(float& value, float height) {
    std::atomic_ref<float> shared(value);
    float now = shared.load(std::memory_order_relaxed);
    while (height < now && !shared.compare_exchange_weak(now, height, std::memory_order_relaxed)) {
    }
}

// Calls visit(sample, height, lie) for all samples whose height has a say in how the ground runs under the body.
template <class Visit>
void forSamplesUnder(const Terrain& terrain, const RoadBody& body, Visit visit) {
    for (size_t i = 0; i + 1 < body.sections.size(); ++i) {
        const RoadSection &a = body.sections[i], &b = body.sections[i + 1];
        const float reach = std::max(cellReach(terrain, a.right), cellReach(terrain, b.right));
        Extent extent;
        for (const RoadSection* at : {&a, &b})
            for (const float lateral : {at->from - reach, at->to + reach}) {
                const glm::vec2 corner = at->middle + lateral * at->right;
                extent = {glm::min(extent.min, corner), glm::max(extent.max, corner)};
            }
        const float inwards = 0.999f * terrain.cell;  // only those in the box, not the next ones around it
        forSamples(terrain, samplesIn(terrain, extent.min + inwards, extent.max - inwards),
                   [&](size_t sample, const glm::vec2& p) {
                       const float past = glm::dot(p - a.middle, a.ahead()), before = glm::dot(b.middle - p, b.ahead());
                       if (past < 0 || before < 0 || !(past + before > 0)) return;
                       const RoadSection at = between(a, b, past / (past + before));
                       const float lateral = glm::dot(p - at.middle, at.right);
                       if (lateral < at.from - reach || lateral > at.to + reach) return;
                       visit(sample, std::min(at.heightAt(lateral), at.heightAt(std::clamp(lateral, at.from, at.to))), a.lie);
                   });
    }
    for (const SlabTriangle& triangle : body.triangles) {
        const auto& [a, b, c] = triangle.corners;
        const glm::vec2 low = glm::min(glm::min(inPlan(a), inPlan(b)), inPlan(c)),
                        high = glm::max(glm::max(inPlan(a), inPlan(b)), inPlan(c));
        forSamples(terrain, samplesIn(terrain, low, high), [&](size_t sample, const glm::vec2& p) {
            const glm::vec3 nearest = nearestOn(triangle.corners, p);
            const glm::vec2 away = p - inPlan(nearest);
            const float distance = glm::length(away);
            if (distance == 0 || distance < cellReach(terrain, away / distance)) visit(sample, nearest.y, triangle.lie);
        });
    }
}

// Calls visit(place, lie) for places along the edges and the middle of the body's pieces, at most `step` apart. Between samples
// the ground runs so evenly that it rises over a piece only at an edge, if not at a sample.
template <class Visit>
void forPlacesOn(const RoadBody& body, float step, Visit visit) {
    constexpr float kMost = 1000;  // damaged maps have surfaces of any size
    const auto steps = [&](float length) { return int(std::fmin(kMost, std::fmax(1, std::ceil(length / step)))); };
    for (size_t i = 0; i + 1 < body.sections.size(); ++i) {
        const RoadSection &a = body.sections[i], &b = body.sections[i + 1];
        const int along = steps(glm::distance(a.middle, b.middle));
        for (int k = i == 0 ? 0 : 1; k <= along; ++k) {
            const RoadSection at = between(a, b, float(k) / float(along));
            for (const float lateral : {at.from, (at.from + at.to) / 2, at.to}) {
                const glm::vec2 p = at.middle + lateral * at.right;
                visit(glm::vec3(p.x, at.heightAt(lateral), p.y), a.lie);
            }
        }
    }
    for (const SlabTriangle& triangle : body.triangles)
        for (int i = 0; i < 3; ++i) {
            const glm::vec3 &a = triangle.corners[i], &b = triangle.corners[(i + 1) % 3];
            const int n = steps(glm::distance(a, b));
            for (int k = 0; k < n; ++k) visit(glm::mix(a, b, float(k) / float(n)), triangle.lie);
        }
}
