#include "formats/scenes/overlap_remover.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include "model/grid_cell.h"
#include "model/plane.h"

namespace {

using Corners = std::array<glm::vec3, 3>;
using Polygon = std::vector<SurfacePoint>;  // convex

constexpr float kSeam = 0.005f;      // m by which neighbours may overlap: what rounding leaves
constexpr float kSameLevel = 0.01f;  // m

// One side of a triangle, seen from above.
struct Edge {
    glm::vec2 from, inwards;  // of unit length

    // How far a point lies on the triangle's side of it, in m.
    float inside(const glm::vec3& p) const { return glm::dot(inPlan(p) - from, inwards); }
};

std::array<Edge, 3> edgesOf(const Corners& t) {
    std::array<Edge, 3> edges;
    for (int i = 0; i < 3; ++i) {
        const glm::vec2 from = inPlan(t[i]), along = inPlan(t[(i + 1) % 3]) - from;
        const glm::vec2 aside = glm::vec2(-along.y, along.x) / std::max(glm::length(along), 1e-6f);
        edges[i] = {from, glm::dot(inPlan(t[(i + 2) % 3]) - from, aside) < 0 ? -aside : aside};
    }
    return edges;
}

// Whether an edge of `a` has all of `b` beyond it.
bool apart(const Corners& a, const Corners& b) {
    return std::ranges::any_of(edgesOf(a), [&](const Edge& edge) {
        return std::ranges::all_of(b, [&](const glm::vec3& p) { return edge.inside(p) < kSeam; });
    });
}

bool overlap(const Corners& a, const Corners& b) {
    for (int axis = 0; axis < 3; ++axis) {
        const auto [lowA, highA] = std::minmax({a[0][axis], a[1][axis], a[2][axis]});
        const auto [lowB, highB] = std::minmax({b[0][axis], b[1][axis], b[2][axis]});
        if (lowA > highB + kSameLevel || lowB > highA + kSameLevel) return false;
    }
    return !apart(a, b) && !apart(b, a);
}

// How far a point lies above the triangle's plane.
float above(const Corners& t, const glm::vec3& p) {
    const glm::vec2 b = inPlan(t[1] - t[0]), c = inPlan(t[2] - t[0]), at = inPlan(p - t[0]);
    return p.y - t[0].y - (cross(at, c) * (t[1].y - t[0].y) + cross(b, at) * (t[2].y - t[0].y)) / cross(b, c);
}

// Takes the part away where a linear function of the place is negative, and returns it.
template <class Side>
Polygon cutOff(Polygon& polygon, const Side& side) {
    Polygon kept, cut;
    for (size_t i = 0; i < polygon.size(); ++i) {
        const SurfacePoint &p = polygon[i], &q = polygon[(i + 1) % polygon.size()];
        const float atP = side(p.pos), atQ = side(q.pos);
        if (atP >= 0) kept.push_back(p);
        if (atP <= 0) cut.push_back(p);
        if ((atP > 0 && atQ < 0) || (atP < 0 && atQ > 0)) {
            const float t = atP / (atP - atQ);
            kept.push_back({glm::mix(p.pos, q.pos, t), glm::mix(p.normal, q.normal, t)});
            cut.push_back(kept.back());
        }
    }
    polygon = std::move(kept);
    return cut;
}

bool isSeam(const Polygon& polygon) {
    float area = 0, round = 0;
    for (size_t i = 0; i < polygon.size(); ++i) {
        const glm::vec2 a = inPlan(polygon[i].pos - polygon[0].pos);
        const glm::vec2 b = inPlan(polygon[(i + 1) % polygon.size()].pos - polygon[0].pos);
        area += cross(a, b) / 2;
        round += glm::distance(a, b);
    }
    return std::abs(area) <= kSeam * round / 2;
}

// Replaces a polygon by what of it does not lie on the triangle.
void uncover(std::vector<Polygon>& polygons, size_t i, const Corners& triangle) {
    Polygon covered = polygons[i];
    std::vector<Polygon> rest;
    for (const Edge& edge : edgesOf(triangle))
        rest.push_back(cutOff(covered, [&](const glm::vec3& p) { return edge.inside(p); }));
    for (const float side : {1, -1})
        rest.push_back(cutOff(covered, [&](const glm::vec3& p) { return kSameLevel + side * above(triangle, p); }));
    if (isSeam(covered)) return;
    polygons[i].clear();
    std::ranges::copy_if(rest, std::back_inserter(polygons), [](const Polygon& part) { return part.size() > 2; });
}

}  // namespace

const std::vector<OverlapRemover::Triangle>& OverlapRemover::add(const Triangle& triangle) {
    constexpr float kCell = 4;          // m
    constexpr float kMostCells = 1000;  // a damaged map has triangles of any size
    rest_.assign(1, triangle);
    const Corners corners{triangle[0].pos, triangle[1].pos, triangle[2].pos};
    const auto& [a, b, c] = corners;
    const glm::vec3 low = glm::min(a, glm::min(b, c)), high = glm::max(a, glm::max(b, c));
    const glm::vec3 size = (high - low) / kCell + 1.f;
    if (cross(inPlan(b - a), inPlan(c - a)) == 0 || !(size.x * size.z < kMostCells)) return rest_;

    std::vector<Polygon> polygons;
    for (int x = gridCell(low.x, kCell); x <= gridCell(high.x, kCell); ++x)
        for (int z = gridCell(low.z, kCell); z <= gridCell(high.z, kCell); ++z) {
            std::vector<uint32_t>& cell = cells_[gridKey(x, z)];
            for (const uint32_t other : cell) {
                if (!overlap(corners, taken_[other])) continue;
                if (polygons.empty()) polygons.push_back({triangle.begin(), triangle.end()});
                for (size_t i = 0, count = polygons.size(); i < count; ++i) uncover(polygons, i, taken_[other]);
            }
            cell.push_back(uint32_t(taken_.size()));
        }
    taken_.push_back(corners);
    if (polygons.empty()) return rest_;

    rest_.clear();
    for (const Polygon& polygon : polygons)
        for (size_t k = 2; k < polygon.size(); ++k) rest_.push_back({polygon[0], polygon[k - 1], polygon[k]});
    return rest_;
}
