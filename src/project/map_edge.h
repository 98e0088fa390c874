#pragma once
// The four edges of a map, where its neighbours begin.

#include <algorithm>
#include <array>
#include <cmath>

#include "model/plane.h"

// One edge: the axis that it crosses, where it does, and which way is out.
struct MapEdge {
    int axis;
    float at;
    float out;
    float distance;  // of the point that was asked about
};

// The nearest first. Of equally near ones the one at the smaller coordinate counts, x before z.
inline std::array<MapEdge, 4> edgesFrom(const Extent& map, const glm::vec2& p) {
    std::array<MapEdge, 4> edges = {{{0, map.min.x, -1, std::abs(p.x - map.min.x)},
                                     {0, map.max.x, 1, std::abs(p.x - map.max.x)},
                                     {1, map.min.y, -1, std::abs(p.y - map.min.y)},
                                     {1, map.max.y, 1, std::abs(p.y - map.max.y)}}};
    std::stable_sort(edges.begin(), edges.end(), [](const MapEdge& a, const MapEdge& b) { return a.distance < b.distance; });
    return edges;
}

inline MapEdge nearestEdge(const Extent& map, const glm::vec2& p) { return edgesFrom(map, p).front(); }
