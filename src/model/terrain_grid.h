#pragma once
// Walking the samples of a terrain under a shape; shared by the sculpting and the water tools.

#include <algorithm>
#include <cmath>
#include <glm/vec2.hpp>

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
