#pragma once
// What the importers ask of lines and of the roads that they made.

#include <glm/geometric.hpp>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"
#include "model/plane.h"

// Where one road goes on from another at a node, its next point: the first one's curve bends towards it.
std::optional<glm::vec3> pointBeyond(const Network& map, const Road& road, bool atEnd);

// The junctions at some nodes, and how much of their roads they take: nothing else of the map is built.
GeoCache junctionsAt(const Network& map, std::vector<uint32_t> nodes);

// Puts piers under every road of a new map that stands high above the ground.
void addPiers(Network& map);

// Leaves out points that a line through the others passes closely (Douglas-Peucker). The ends stay.
template <class Point>
std::vector<Point> simplify(const std::vector<Point>& points, float tolerance) {
    std::vector<bool> keep(points.size(), false);
    keep.front() = keep.back() = true;
    std::vector<std::pair<size_t, size_t>> open{{0, points.size() - 1}};
    while (!open.empty()) {
        const auto [first, last] = open.back();
        open.pop_back();
        size_t farthest = first;
        float most = tolerance;
        for (size_t i = first + 1; i < last; ++i) {
            const float away = nearestOnSegment(inPlan(points[first]), inPlan(points[last]), inPlan(points[i])).distance;
            if (away > most) std::tie(most, farthest) = std::pair(away, i);
        }
        if (farthest == first) continue;
        keep[farthest] = true;
        open.emplace_back(first, farthest);
        open.emplace_back(farthest, last);
    }
    std::vector<Point> kept;
    for (size_t i = 0; i < points.size(); ++i)
        if (keep[i]) kept.push_back(points[i]);
    return kept;
}
