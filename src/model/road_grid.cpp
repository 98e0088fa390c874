#include "model/road_grid.h"

#include <algorithm>
#include <cmath>

#include "model/grid_cell.h"
#include "model/ids.h"

namespace {

constexpr float kCell = 128;     // m
constexpr int kMostCells = 400;  // of one road

void include(Extent& extent, const glm::vec3& p, float room) {
    extent.min = glm::min(extent.min, inPlan(p) - room);
    extent.max = glm::max(extent.max, inPlan(p) + room);
}

// With room for its width, and for a curve that leaves the line between its points.
Extent roughExtent(const Network& map, const Road& road) {
    Extent extent;
    const float room = road.profile.width() + std::abs(road.profile.offset);
    for (const glm::vec3& p : road.ctrl) include(extent, p, room);
    for (const uint32_t end : {road.a, road.b})
        if (const Node* node = map.node(end)) include(extent, node->pos, room);
    return extent;
}

// Columns and rows of cells that an extent reaches into.
struct Cells {
    explicit Cells(const Extent& extent) : from(cellOf(extent.min)), to(cellOf(extent.max)) {}

    static glm::ivec2 cellOf(const glm::vec2& p) { return {gridCell(p.x, kCell), gridCell(p.y, kCell)}; }
    int64_t count() const { return (int64_t(to.x) - from.x + 1) * (int64_t(to.y) - from.y + 1); }
    template <class Visit>
    void each(Visit visit) const {
        for (int x = from.x; x <= to.x; ++x)
            for (int z = from.y; z <= to.y; ++z) visit(gridKey(x, z));
    }

    glm::ivec2 from, to;
};

}  // namespace

RoadGrid::RoadGrid(const Network& map) {
    extents_.reserve(map.roads.size());
    for (const Road& road : map.roads) {
        const auto place = uint32_t(extents_.size());
        const Cells cells(extents_.emplace_back(roughExtent(map, road)));
        if (cells.count() > kMostCells)
            wide_.push_back(place);
        else
            cells.each([&](uint64_t cell) { cells_[cell].push_back(place); });
    }
}

std::vector<uint32_t> RoadGrid::near(const Extent& reach) const {
    std::vector<uint32_t> found;
    const Cells cells(reach);
    if (cells.count() > int64_t(cells_.size())) {
        for (uint32_t place = 0; place < extents_.size(); ++place) found.push_back(place);
        return found;
    }
    found = wide_;
    cells.each([&](uint64_t cell) {
        if (const auto roads = cells_.find(cell); roads != cells_.end()) append(found, roads->second);
    });
    tidy(found);
    return found;
}
