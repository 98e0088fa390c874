// How the maps of a project lie on its plane.

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/vector_relational.hpp>
#include <optional>

#include "model/network.h"
#include "model/terrain_grid.h"
#include "project/project.h"

namespace {

constexpr float kTouch = 0.01f;  // m by which edges may overlap and still only touch

float areaOf(const Rect2& rect) { return rect.size().x * rect.size().y; }

bool holds(const Rect2& rect, const glm::vec2& p) {
    return glm::all(glm::lessThanEqual(rect.min, p)) && glm::all(glm::lessThanEqual(p, rect.max));
}

// The largest part of `rect` that keeps `p` and ends at one side of the obstacle.
std::optional<Rect2> cutOff(const Rect2& rect, const Rect2& obstacle, const glm::vec2& p) {
    std::optional<Rect2> best;
    const auto offer = [&](const Rect2& part) {
        if (!glm::all(glm::lessThan(part.min, part.max)) || !holds(part, p)) return;
        if (!best || areaOf(part) > areaOf(*best)) best = part;
    };
    for (const int axis : {0, 1}) {
        Rect2 before = rect, after = rect;
        before.max[axis] = std::min(rect.max[axis], obstacle.min[axis]);
        after.min[axis] = std::max(rect.min[axis], obstacle.max[axis]);
        if (p[axis] <= obstacle.min[axis]) offer(before);
        if (p[axis] >= obstacle.max[axis]) offer(after);
    }
    return best;
}

}  // namespace

float Rect2::distance(const glm::vec2& p) const { return glm::distance(p, glm::clamp(p, min, max)); }

bool Rect2::overlaps(const Rect2& other) const {
    return glm::all(glm::lessThan(min, other.max - kTouch)) && glm::all(glm::lessThan(other.min, max - kTouch));
}

glm::vec2 quarterTurns(int turns, const glm::vec2& p) {
    switch (turns & 3) {
        case 1:
            return {-p.y, p.x};
        case 2:
            return -p;
        case 3:
            return {p.y, -p.x};
    }
    return p;
}

Rect2 ProjectWorld::localRect() const {
    if (!network) return {};
    const Extent extent = extentOf(network->terrain);
    return {extent.min, extent.max};
}

Rect2 ProjectWorld::rectWith(const glm::vec2& offset, int rotation) const {
    const Rect2 local = localRect();
    const glm::vec2 a = quarterTurns(rotation, local.min), b = quarterTurns(rotation, local.max);
    return {glm::min(a, b) + offset, glm::max(a, b) + offset};
}

bool Project::overlapsOthers(int i) const {
    const Rect2 own = worlds[i].rect();
    return std::any_of(worlds.begin(), worlds.end(),
                       [&](const ProjectWorld& other) { return &other != &worlds[i] && own.overlaps(other.rect()); });
}

glm::vec2 Project::freeSpotFor(const glm::vec2& size) const {
    if (worlds.empty()) return size * -0.5f;
    glm::vec2 spot(-INFINITY, INFINITY);
    for (const ProjectWorld& world : worlds) {
        const Rect2 rect = world.rect();
        spot = {std::max(spot.x, rect.max.x), std::min(spot.y, rect.min.y)};
    }
    return spot;
}

Rect2 Project::freeRectAt(const glm::vec2& p, const glm::vec2& size) const {
    std::vector<Rect2> taken;
    for (const ProjectWorld& world : worlds) taken.push_back(world.rect());
    std::sort(taken.begin(), taken.end(), [&](const Rect2& a, const Rect2& b) { return a.distance(p) < b.distance(p); });

    Rect2 free{p - size * 0.5f, p + size * 0.5f};
    for (const Rect2& rect : taken) {
        if (holds(rect, p)) return {};
        if (!free.overlaps(rect)) continue;
        const std::optional<Rect2> rest = cutOff(free, rect, p);
        if (!rest) return {};
        free = *rest;
    }
    return free;
}

glm::vec2 Project::snapOffset(int i, const glm::vec2& offset, float tolerance) const {
    const Rect2 own = worlds[i].rectWith(offset, worlds[i].rotation);
    glm::vec2 shift(0), best(tolerance);
    for (const ProjectWorld& world : worlds) {
        if (&world == &worlds[i]) continue;
        const Rect2 other = world.rect();
        for (const int axis : {0, 1}) {
            const int across = 1 - axis;
            if (own.min[across] >= other.max[across] + tolerance || other.min[across] >= own.max[across] + tolerance) continue;
            for (const float way : {other.min[axis] - own.min[axis], other.max[axis] - own.min[axis],
                                    other.min[axis] - own.max[axis], other.max[axis] - own.max[axis]}) {
                if (std::abs(way) >= best[axis]) continue;
                best[axis] = std::abs(way);
                shift[axis] = way;
            }
        }
    }
    return offset + shift;
}

glm::vec2 Project::snapCorner(const glm::vec2& p, float tolerance) const {
    glm::vec2 snapped = p, best(tolerance);
    for (const ProjectWorld& world : worlds) {
        const Rect2 rect = world.rect();
        for (const int axis : {0, 1})
            for (const float edge : {rect.min[axis], rect.max[axis]}) {
                if (std::abs(edge - p[axis]) >= best[axis]) continue;
                best[axis] = std::abs(edge - p[axis]);
                snapped[axis] = edge;
            }
    }
    return snapped;
}

void Project::rotate(int i, bool clockwise) {
    if (i < 0 || i >= int(worlds.size())) return;
    ProjectWorld& world = worlds[i];
    const glm::vec2 centre = world.rect().centre();
    world.rotation = (world.rotation + (clockwise ? 1 : 3)) & 3;
    world.offset += centre - world.rect().centre();
}
