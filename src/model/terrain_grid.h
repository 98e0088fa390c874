#pragma once
// Walking the samples of a terrain under a shape; shared by the sculpting and the water tools.

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/vec2.hpp>
#include <vector>

#include "model/terrain.h"

// Columns x0..x1 and rows z0..z1, both ends included.
struct SampleBox {
    int x0 = 0, z0 = 0, x1 = -1, z1 = -1;

    bool empty() const { return x0 > x1 || z0 > z1; }
};

// The samples around a rectangle of the map, up to the next ones outside it; those within `border` of the map's edge left out.
SampleBox samplesIn(const Terrain& terrain, const glm::vec2& min, const glm::vec2& max, int border = 0);

// Calls visit(index, position) row by row.
template <class Visit>
void forSamples(const Terrain& terrain, const SampleBox& box, Visit visit) {
    for (int row = box.z0; row <= box.z1; ++row)
        for (int column = box.x0; column <= box.x1; ++column)
            visit(size_t(row) * terrain.resX + column,
                  glm::vec2(terrain.originX + column * terrain.cell, terrain.originZ + row * terrain.cell));
}

// Keeps the terrain's height range current after one sample was written.
inline void widenBounds(Terrain& terrain, float height) {
    terrain.minH = std::min(terrain.minH, height);
    terrain.maxH = std::max(terrain.maxH, height);
}

// 1 up to an edge, easing to 0 at `width` beyond it.
inline float bankWeight(float beyondEdge, float width) {
    if (beyondEdge <= 0) return 1;
    if (!(width > 0)) return 0;
    const float u = std::clamp(1 - beyondEdge / width, 0.f, 1.f);
    return u * u * (3 - 2 * u);
}

struct Extent {
    glm::vec2 min{1e30f}, max{-1e30f};
};

inline Extent extentOf(const std::vector<glm::vec2>& points) {
    Extent extent;
    for (const glm::vec2& p : points) extent = {glm::min(extent.min, p), glm::max(extent.max, p)};
    return extent;
}

// The point of a segment that is nearest to `p`: `t` runs from 0 at `a` to 1 at `b`.
struct SegmentPoint {
    float t, distance;
};

inline SegmentPoint nearestOnSegment(const glm::vec2& a, const glm::vec2& b, const glm::vec2& p) {
    const glm::vec2 along = b - a, to = p - a;
    const float length2 = glm::dot(along, along);
    const float t = length2 > 1e-9f ? std::clamp(glm::dot(to, along) / length2, 0.f, 1.f) : 0;
    return {t, glm::length(to - t * along)};
}
