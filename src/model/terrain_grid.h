#pragma once
// The samples of a terrain as a grid: how far it reaches, and walking those under a shape.

#include <algorithm>
#include <cmath>
#include <glm/vec2.hpp>
#include <vector>

#include "model/plane.h"
#include "model/terrain.h"

// m along x and z, from the first sample to the last.
inline glm::vec2 sizeOf(const Terrain& terrain) { return terrain.cell * glm::vec2(terrain.resX - 1, terrain.resZ - 1); }

inline Extent extentOf(const Terrain& terrain) {
    const glm::vec2 min(terrain.originX, terrain.originZ);
    return {min, min + sizeOf(terrain)};
}

// m from a place to the nearest edge of the map; negative beyond it.
inline float insideEdge(const Terrain& terrain, const glm::vec3& place) {
    const Extent map = extentOf(terrain);
    const glm::vec2 inside = glm::min(inPlan(place) - map.min, map.max - inPlan(place));
    return std::min(inside.x, inside.y);
}

inline bool onTerrain(const Terrain& terrain, const glm::vec3& place) { return insideEdge(terrain, place) >= 0; }

inline float groundAt(const Terrain& terrain, size_t sample) { return terrain.heights ? (*terrain.heights)[sample] : 0; }

inline bool sameHeights(const Terrain& a, const Terrain& b) {
    return a.heights == b.heights || (a.heights && b.heights && *a.heights == *b.heights);
}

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

// Calls visit(neighbour) for the samples left, right, above and below of one.
template <class Visit>
void eachNeighbour(const Terrain& terrain, size_t sample, const Visit& visit) {
    const size_t columns = terrain.resX, column = sample % columns;
    if (column > 0) visit(sample - 1);
    if (column + 1 < columns) visit(sample + 1);
    if (sample >= columns) visit(sample - columns);
    if (sample + columns < columns * terrain.resZ) visit(sample + columns);
}

// Calls visit(index, position, distance, place) for every sample within `reach` of a line, row by row. `place` counts the
// line's points: 2.5 is halfway from the third to the fourth. Looks only around the pieces of the line: the bounding box of a
// long diagonal one would be the whole map.
template <class Visit>
void forSamplesAlong(const Terrain& terrain, const std::vector<glm::vec2>& line, float reach, Visit visit) {
    struct Nearest {
        float distance = INFINITY, place = 0;
    };
    std::vector<SampleBox> around;  // by piece
    int firstRow = terrain.resZ, lastRow = -1;
    for (size_t i = 1; i < line.size(); ++i) {
        around.push_back(samplesIn(terrain, glm::min(line[i - 1], line[i]) - reach, glm::max(line[i - 1], line[i]) + reach));
        if (around.back().empty()) continue;
        firstRow = std::min(firstRow, around.back().z0);
        lastRow = std::max(lastRow, around.back().z1);
    }
    std::vector<Nearest> nearest(terrain.resX);
    for (int row = firstRow; row <= lastRow; ++row) {
        SampleBox touched{terrain.resX, row, -1, row};
        for (size_t i = 0; i < around.size(); ++i) {
            const SampleBox& box = around[i];
            if (box.empty() || row < box.z0 || row > box.z1) continue;
            forSamples(terrain, {box.x0, row, box.x1, row}, [&](size_t index, const glm::vec2& pos) {
                const SegmentPoint at = nearestOnSegment(line[i], line[i + 1], pos);
                Nearest& best = nearest[index % terrain.resX];
                if (at.distance < best.distance) best = {at.distance, i + at.t};
            });
            touched.x0 = std::min(touched.x0, box.x0);
            touched.x1 = std::max(touched.x1, box.x1);
        }
        forSamples(terrain, touched, [&](size_t index, const glm::vec2& pos) {
            Nearest& best = nearest[index % terrain.resX];
            if (best.distance <= reach) visit(index, pos, best.distance, best.place);
            best = {};
        });
    }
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

// m over which ground that was moved so far goes back to its own height: `least`, and more where that would be a wall.
inline float bankWidth(float least, float climb) {
    constexpr float kRun = 2.5f, kWidest = 60;  // m per m; m, beyond which a wall is no bank any more
    return std::max(least, std::min(kRun * std::abs(climb), kWidest));
}
