#include "scenario/plan_box.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <glm/geometric.hpp>

#include "model/plane.h"

namespace {

using Corners = std::array<glm::vec2, 4>;

// In order around the box.
Corners cornersOf(const PlanBox& box) {
    const glm::vec2 along = box.halfLength * box.fwd, across = box.halfWidth * box.side;
    return {box.centre + along + across, box.centre + along - across, box.centre - along - across, box.centre - along + across};
}

// The least and the greatest place of a box on an axis.
glm::vec2 rangeAlong(const glm::vec2& axis, const Corners& corners) {
    std::array<float, 4> at;
    for (int i = 0; i < 4; ++i) at[i] = glm::dot(axis, corners[i]);
    const auto [low, high] = std::minmax_element(at.begin(), at.end());
    return {*low, *high};
}

bool apartAlong(const glm::vec2& axis, const Corners& a, const Corners& b) {
    const glm::vec2 first = rangeAlong(axis, a), second = rangeAlong(axis, b);
    return first.y < second.x || second.y < first.x;
}

float nearestCorner(const Corners& from, const Corners& to) {
    float nearest = INFINITY;
    for (const glm::vec2& corner : from)
        for (int i = 0; i < 4; ++i) nearest = std::min(nearest, nearestOnSegment(to[i], to[(i + 1) % 4], corner).distance);
    return nearest;
}

}  // namespace

PlanBox boxAt(const glm::vec3& pos, const glm::vec3& dir, float halfLength, float halfWidth) {
    const float length = glm::length(inPlan(dir));
    const glm::vec2 fwd = length > 1e-5f ? inPlan(dir) / length : glm::vec2(0, -1);
    return {inPlan(pos), fwd, {-fwd.y, fwd.x}, halfLength, halfWidth};
}

bool overlap(const PlanBox& a, const PlanBox& b) {
    const Corners first = cornersOf(a), second = cornersOf(b);
    for (const glm::vec2& axis : {a.fwd, a.side, b.fwd, b.side})
        if (apartAlong(axis, first, second)) return false;
    return true;
}

// Boxes touch as long as they do along every axis.
bool wouldMeet(const PlanBox& a, const PlanBox& b, const glm::vec2& velocity) {
    const Corners first = cornersOf(a), second = cornersOf(b);
    float from = 0, until = INFINITY;  // s
    for (const glm::vec2& axis : {a.fwd, a.side, b.fwd, b.side}) {
        const glm::vec2 still = rangeAlong(axis, first), moving = rangeAlong(axis, second);
        const float speed = glm::dot(axis, velocity);
        const float reach = still.x - moving.y, leave = still.y - moving.x;  // m that it must move, at least and at most
        if (std::abs(speed) < 1e-6f) {
            if (reach > 0 || leave < 0) return false;
            continue;
        }
        from = std::max(from, std::min(reach / speed, leave / speed));
        until = std::min(until, std::max(reach / speed, leave / speed));
    }
    return from <= until;
}

float boxGap(const PlanBox& a, const PlanBox& b) {
    if (overlap(a, b)) return 0;
    const Corners first = cornersOf(a), second = cornersOf(b);
    return std::min(nearestCorner(first, second), nearestCorner(second, first));
}
