#include "geometry/box_grid.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>

#include "model/grid_cell.h"
#include "model/ids.h"

namespace {

constexpr float kCell = 64;          // m
constexpr float kSlack = 1;          // m by which a pointer may miss a box
constexpr int kMostCells = 100'000;  // that one box fills, and that one ray is followed through

int cellOf(float v) { return gridCell(v, kCell); }

}  // namespace

void BoxGrid::set(uint32_t id, const glm::vec3& low, const glm::vec3& high) {
    const glm::vec3 from = low - kSlack, to = high + kSlack;
    const Cells cells{{cellOf(from.x), cellOf(from.z)}, {cellOf(to.x), cellOf(to.z)}};
    low_ = glm::min(low_, from);
    high_ = glm::max(high_, to);
    const auto known = places_.find(id);
    if (known != places_.end() && known->second == cells) return;
    erase(id);
    places_[id] = cells;
    int left = kMostCells;
    for (int x = cells.from.x; x <= cells.to.x; ++x)
        for (int z = cells.from.y; z <= cells.to.y && left-- > 0; ++z) cells_[gridKey(x, z)].push_back(id);
}

void BoxGrid::erase(uint32_t id) {
    const auto known = places_.find(id);
    if (known == places_.end()) return;
    const Cells cells = known->second;
    int left = kMostCells;
    for (int x = cells.from.x; x <= cells.to.x; ++x)
        for (int z = cells.from.y; z <= cells.to.y && left-- > 0; ++z) {
            const auto cell = cells_.find(gridKey(x, z));
            std::erase(cell->second, id);
            if (cell->second.empty()) cells_.erase(cell);
        }
    places_.erase(known);
}

std::vector<uint32_t> BoxGrid::touching(const glm::vec3& low, const glm::vec3& high) const {
    std::vector<uint32_t> found;
    int left = kMostCells;
    for (int x = cellOf(low.x); x <= cellOf(high.x); ++x)
        for (int z = cellOf(low.z); z <= cellOf(high.z) && left-- > 0; ++z) {
            const auto cell = cells_.find(gridKey(x, z));
            if (cell != cells_.end()) append(found, cell->second);
        }
    tidy(found);
    return found;
}

std::vector<uint32_t> BoxGrid::along(const glm::vec3& origin, const glm::vec3& dir) const {
    // The part of the ray at the height and over the ground of what is in the grid.
    float from = 0, to = 1e30f;
    for (int i = 0; i < 3; ++i) {
        if (std::abs(dir[i]) < 1e-9f) {
            if (origin[i] < low_[i] || origin[i] > high_[i]) return {};
            continue;
        }
        const float a = (low_[i] - origin[i]) / dir[i], b = (high_[i] - origin[i]) / dir[i];
        from = std::max(from, std::min(a, b));
        to = std::min(to, std::max(a, b));
    }
    if (!(from <= to)) return {};

    std::vector<uint32_t> found;
    const glm::vec3 start = origin + dir * from, end = origin + dir * to;
    glm::ivec2 cell(cellOf(start.x), cellOf(start.z));
    const glm::ivec2 last(cellOf(end.x), cellOf(end.z)), step(dir.x < 0 ? -1 : 1, dir.z < 0 ? -1 : 1);
    const auto borderAt = [&](int cellIndex, int way, float at, float slope) {  // along the ray
        return std::abs(slope) < 1e-9f ? 1e30f : ((cellIndex + (way > 0)) * kCell - at) / slope;
    };
    for (int i = 0; i < kMostCells; ++i) {
        const auto entry = cells_.find(gridKey(cell.x, cell.y));
        if (entry != cells_.end()) append(found, entry->second);
        if (cell == last || (cell.x - last.x) * step.x > 0 || (cell.y - last.y) * step.y > 0) break;
        const bool alongX = borderAt(cell.x, step.x, origin.x, dir.x) < borderAt(cell.y, step.y, origin.z, dir.z);
        (alongX ? cell.x : cell.y) += alongX ? step.x : step.y;
    }
    tidy(found);
    return found;
}
