#include "topology/level_forks.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <optional>

#include "model/network.h"
#include "model/plane.h"

namespace {

constexpr float kSideBySide = 0.82f;  // cosine of 35 degrees between two streets that do
constexpr float kStep = 2;            // m

// A road as it leaves a node.
struct Leaving {
    Curve curve;
    bool atStart;
    float halfWidth;

    float station(float away) const { return atStart ? away : curve.length - away; }
    CurveSample at(float away) const { return curve.at(station(away)); }
    glm::vec2 heading() const {
        constexpr float kClear = 10;  // m from the node, where its direction shows
        return glm::normalize(inPlan(at(std::min(kClear, curve.length)).pos - at(0).pos));
    }
};

std::optional<Leaving> leaving(const Network& map, uint32_t id, uint32_t node) {
    const Road* road = map.road(id);
    if (!road || road->a == road->b) return {};
    Leaving end{map.roadCurve(*road), road->a == node, road->profile.width() / 2};
    constexpr float kShortest = 10;  // m
    if (end.curve.length < kShortest) return {};
    return end;
}

// The street that leaves the node most nearly in the same direction.
std::optional<Leaving> besideOf(const Network& map, uint32_t id, const Leaving& road, uint32_t node) {
    std::optional<Leaving> nearest;
    float alike = kSideBySide;
    for (const uint32_t other : map.roadsAt(node)) {
        if (other == id) continue;
        std::optional<Leaving> street = leaving(map, other, node);
        const float along = street ? glm::dot(road.heading(), street->heading()) : 0;
        if (along <= alike) continue;
        alike = along;
        nearest = std::move(street);
    }
    return nearest;
}

// m from the node to where the two have parted. Nothing when they run on together for most of the way.
std::optional<float> partingOf(const Leaving& road, const Leaving& street) {
    const float apart = road.halfWidth + street.halfWidth, farthest = road.curve.length / 2;
    for (int i = 1; i * kStep < farthest; ++i) {
        float away;
        street.curve.closest(road.at(i * kStep).pos, &away);
        if (away > apart) return i * kStep;
    }
    return {};
}

// The street's height where the near edge of a road lies on it or next to it.
float heightBeside(const Leaving& street, const CurveSample& road, float halfWidth) {
    const glm::vec3 across = street.curve.at(street.curve.closest(road.pos)).pos - road.pos;
    const float side = glm::dot(inPlan(across), inPlan(road.side)) < 0 ? -halfWidth : halfWidth;
    return street.curve.at(street.curve.closest(road.pos + side * road.side)).pos.y;
}

}  // namespace

bool levelFork(Network& map, uint32_t id, uint32_t node) {
    const Node* at = map.node(node);
    const std::optional<Leaving> road = leaving(map, id, node);
    if (!at || !road || !at->isIntersection(map) || at->control == JunctionControl::Roundabout) return false;
    const std::optional<Leaving> street = besideOf(map, id, *road, node);
    const std::optional<float> parting = street ? partingOf(*road, *street) : std::nullopt;
    if (!parting) return false;

    constexpr float kLevel = 0.1f;  // m, less is no step
    bool changed = false;
    for (const float away : {*parting, *parting / 2}) {
        const CurveSample place = road->at(away);
        const float height = heightBeside(*street, place, road->halfWidth);
        if (std::abs(height - place.pos.y) < kLevel) continue;
        const int point = map.insertCtrl(id, road->station(away));
        if (point < 0) continue;
        map.road(id)->ctrl[point].y = height;
        changed = true;
    }
    return changed;
}
