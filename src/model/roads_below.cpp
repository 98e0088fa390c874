#include "model/roads_below.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "model/grid_cell.h"
#include "model/ids.h"
#include "model/on_road.h"
#include "model/plane.h"

namespace {

constexpr float kPier = 1;       // m from a pier's axis to its side
constexpr float kCell = 128;     // m, of the grid
constexpr int kMostCells = 400;  // of one road
constexpr float kDepth = 1.5f;   // m that a road lies below the surface of another one that passes over it, at least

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

Extent curveExtent(const Curve& curve) {
    Extent extent;
    for (const CurveSample& sample : curve.samples) include(extent, sample.pos, 0);
    return extent;
}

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

RoadsBelow::RoadsBelow(const Network& map, const Extent& reach, const std::vector<uint32_t>& bridge) {
    const RoadGrid* shared = sharedRoadGrid(map);
    const std::optional<RoadGrid> own = shared ? std::nullopt : std::optional<RoadGrid>(map);
    const RoadGrid& grid = shared ? *shared : *own;
    for (const uint32_t place : grid.near(reach)) {
        const Road& road = map.roads[place];
        const Extent& extent = grid.extent(place);
        if (!touch(extent, reach) || std::find(bridge.begin(), bridge.end(), road.id) != bridge.end()) continue;
        below_.push_back({map.roadCurve(road), road.profile, extent});
    }
}

bool RoadsBelow::at(const glm::vec3& surface) const {
    const glm::vec2 place = inPlan(surface);
    return std::any_of(below_.begin(), below_.end(), [&](const Below& road) {
        if (!touch(road.extent, {place, place})) return false;
        const std::optional<PlaceOnRoad> under = placeOnRoad(road.curve, road.profile, surface, kPier);
        return under && road.curve.at(under->s).pos.y < surface.y - kDepth;
    });
}
