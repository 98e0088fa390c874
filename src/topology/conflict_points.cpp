#include "topology/conflict_points.h"

#include <algorithm>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <optional>
#include <span>

#include "model/plane.h"

namespace {

struct Crossing {
    const glm::vec3* segment;  // of the first path
    float t;
};

// The first one along a. Ways that run side by side for kilometres are long lists: pieces that lie apart are never looked into.
std::optional<Crossing> firstCrossing(std::span<const glm::vec3> a, std::span<const glm::vec3> b) {
    if (!touch(extentOf(a), extentOf(b))) return {};
    if (a.size() == 2 && b.size() == 2) {
        const auto at = whereSegmentsCross(inPlan(a[1] - a[0]), inPlan(b[1] - b[0]), inPlan(b[0] - a[0]), 1e-6f);
        return at ? std::optional(Crossing{a.data(), at->x}) : std::nullopt;
    }
    const size_t half = std::max(a.size(), b.size()) / 2;
    if (a.size() > b.size()) {
        const auto before = firstCrossing(a.first(half + 1), b);
        return before ? before : firstCrossing(a.subspan(half), b);
    }
    const auto before = firstCrossing(a, b.first(half + 1)), after = firstCrossing(a, b.subspan(half));
    return !before || (after && after->segment < before->segment) ? after : before;
}

// Where the ways through a node cross. At their first and last segments they only touch the lanes they share an edge with.
std::optional<glm::vec3> crossingPlace(const std::vector<glm::vec3>& a, const std::vector<glm::vec3>& b) {
    if (a.size() <= 3 || b.size() <= 3) return {};
    const auto inner = [](std::span<const glm::vec3> path) { return path.subspan(1, path.size() - 2); };
    const auto found = firstCrossing(inner(a), inner(b));
    return found ? std::optional(glm::mix(found->segment[0], found->segment[1], found->t)) : std::nullopt;
}

}  // namespace

std::vector<ConflictPoint> conflictPoints(const std::vector<LaneMove>& moves) {
    using Kind = ConflictPoint::Kind;
    std::vector<ConflictPoint> points;
    for (int i = 0; i < static_cast<int>(moves.size()); ++i)
        for (int j = i + 1; j < static_cast<int>(moves.size()); ++j) {
            const LaneMove &a = moves[i], &b = moves[j];
            if (a.path.empty() || b.path.empty()) continue;
            if (a.fromRoad == b.fromRoad && a.fromLane == b.fromLane)
                points.push_back({a.path.front(), i, j, Kind::Diverging});
            else if (a.toRoad == b.toRoad && a.toLane == b.toLane)
                points.push_back({a.path.back(), i, j, Kind::Merging});
            else if (a.fromRoad != b.fromRoad) {
                if (const auto p = crossingPlace(a.path, b.path)) points.push_back({*p, i, j, Kind::Crossing});
            }
        }
    return points;
}
