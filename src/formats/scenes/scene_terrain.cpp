#include "formats/scenes/scene_terrain.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <glm/geometric.hpp>
#include <iterator>

#include "geometry/box_grid.h"
#include "geometry/cuttings.h"
#include "geometry/terrain_mesh.h"
#include "geometry/tunnel_shape.h"
#include "model/plane.h"

namespace {

constexpr float kRepeat = 9;     // m that the texture covers
constexpr float kFinest = 0.2f;  // m; the edge of an opening stays within the tunnel's wall

struct Corner {
    glm::vec3 pos, normal;
};
using Triangle = std::array<Corner, 3>;

glm::vec3 centreOf(const Triangle& t) { return (t[0].pos + t[1].pos + t[2].pos) / 3.f; }

float reachOf(const Triangle& t) {
    const glm::vec3 centre = centreOf(t);
    return std::max({glm::distance(centre, t[0].pos), glm::distance(centre, t[1].pos), glm::distance(centre, t[2].pos)});
}

// May err towards "yes".
bool nearTube(const TunnelShape& tube, const glm::vec3& p, float reach) {
    if (p.x < tube.boxMin.x - reach || p.z < tube.boxMin.y - reach || p.x > tube.boxMax.x + reach || p.z > tube.boxMax.y + reach)
        return false;
    constexpr float kAxisStep = 2;  // m between the points of an axis
    return std::any_of(tube.axis.begin(), tube.axis.end(), [&](const glm::vec3& axis) {
        return glm::distance(axis, p) < tube.radius + kTubeMargin + kAxisStep + reach;
    });
}

// How far a place lies inside of a triangle of the plan, or, below 0, outside.
float depthIn(const Cutting::Triangle& t, const glm::vec2& p) {
    float nearest = 1e9f;
    for (int i = 0; i < 3; ++i) nearest = std::min(nearest, nearestOnSegment(t[i], t[(i + 1) % 3], p).distance);
    return insideCutting(t, p) ? nearest : -nearest;
}

// The deepest of all its triangles.
float depthIn(const Cutting& cutting, const glm::vec2& p) {
    float depth = -1e9f;
    for (const Cutting::Triangle& triangle : cutting.open) depth = std::max(depth, depthIn(triangle, p));
    return depth;
}

class Ground {
public:
    Ground(XPrim& prim, const Terrain& terrain, const GeoCache& geo)
        : prim_(prim), geo_(geo), terrain_(terrain), vertices_(size_t(terrain.resX) * terrain.resZ, kNoVertex) {
        uint32_t id = 0;
        const auto add = [&](const auto& opening) {
            boxes_.set(id++, {opening.boxMin.x, 0, opening.boxMin.y}, {opening.boxMax.x, 0, opening.boxMax.y});
        };
        std::ranges::for_each(geo.tunnels, add);
        std::ranges::for_each(geo.cuttings, add);
    }

    // Cells of one height become rectangles as large as they go.
    void build() {
        const int columns = terrain_.resX - 1, rows = terrain_.resZ - 1;
        std::vector<float> level = levels();
        const auto at = [&](int i, int j) -> float& { return level[size_t(j) * columns + i]; };
        for (int j = 0; j < rows; ++j)
            for (int i = 0; i < columns; ++i) {
                const float height = at(i, j);
                if (height == kDone) continue;
                if (std::isnan(height)) {
                    addCells(i, j, i + 1, j + 1, true);
                    continue;
                }
                int right = i + 1, below = j + 1;
                while (right < columns && at(right, j) == height) ++right;
                const auto sameRow = [&](int row) {
                    return std::all_of(&at(i, row), &at(i, row) + (right - i), [&](float h) { return h == height; });
                };
                while (below < rows && sameRow(below)) ++below;
                for (int row = j; row < below; ++row) std::fill_n(&at(i, row), right - i, kDone);
                addCells(i, j, right, below, false);
            }
    }

private:
    static constexpr uint32_t kNoVertex = UINT32_MAX;
    static constexpr float kDone = INFINITY;

    float height(int i, int j) const { return terrain_.heights ? (*terrain_.heights)[size_t(j) * terrain_.resX + i] : 0; }
    glm::vec2 place(int i, int j) const { return {terrain_.originX + i * terrain_.cell, terrain_.originZ + j * terrain_.cell}; }

    glm::vec3 normal(int i, int j) const {
        const int left = std::max(i - 1, 0), right = std::min(i + 1, terrain_.resX - 1);
        const int above = std::max(j - 1, 0), below = std::min(j + 1, terrain_.resZ - 1);
        const float x = (height(right, j) - height(left, j)) / (right - left),
                    z = (height(i, below) - height(i, above)) / (below - above);
        return glm::normalize(glm::vec3(-x, terrain_.cell, -z));
    }

    // The height of each cell that is level, looks straight up at all corners and has no opening; NaN for the others.
    std::vector<float> levels() const {
        const int columns = terrain_.resX - 1, rows = terrain_.resZ - 1;
        std::vector<float> level(size_t(columns) * rows, NAN);
        const auto looksUp = [&](int i, int j) { return normal(i, j).y == 1; };
        for (int j = 0; j < rows; ++j)
            for (int i = 0; i < columns; ++i) {
                const float h = height(i, j);
                if (height(i + 1, j) != h || height(i, j + 1) != h || height(i + 1, j + 1) != h) continue;
                if (terrain_.heights && !(looksUp(i, j) && looksUp(i + 1, j) && looksUp(i, j + 1) && looksUp(i + 1, j + 1)))
                    continue;
                if (!opens(i, j, h)) level[size_t(j) * columns + i] = h;
            }
        return level;
    }

    bool opens(int i, int j, float h) const {
        if (geo_.tunnels.empty() && geo_.cuttings.empty()) return false;
        const glm::vec2 middle = place(i, j) + terrain_.cell / 2;
        const glm::vec3 centre(middle.x, h - kGroundDrop, middle.y);
        const Openings near = openingsNear(centre, terrain_.cell);
        return std::ranges::any_of(near.tubes, [&](const TunnelShape* tube) { return nearTube(*tube, centre, terrain_.cell); }) ||
               std::ranges::any_of(near.cuttings,
                                   [&](const Cutting* cutting) { return depthIn(*cutting, middle) > -terrain_.cell; });
    }

    // Two triangles between these lines of the grid.
    void addCells(int left, int above, int right, int below, bool mayOpen) {
        const uint32_t a = vertex(left, above), b = vertex(left, below), c = vertex(right, below), d = vertex(right, above);
        for (const auto& t : {std::array{a, b, c}, std::array{a, c, d}})
            if (!mayOpen || (geo_.tunnels.empty() && geo_.cuttings.empty()) ||
                cutTriangle({corner(t[0]), corner(t[1]), corner(t[2])}) == Rest::All)
                prim_.indices.insert(prim_.indices.end(), t.begin(), t.end());
    }

    uint32_t vertex(int i, int j) {
        uint32_t& known = vertices_[size_t(j) * terrain_.resX + i];
        if (known != kNoVertex) return known;
        const glm::vec2 at = place(i, j);
        return known = prim_.add({at.x, height(i, j) - kGroundDrop, at.y}, normal(i, j), at / kRepeat);
    }

    enum class Rest { None, Some, All };
    struct Openings {
        std::vector<const TunnelShape*> tubes;
        std::vector<const Cutting*> cuttings;
    };

    Corner corner(uint32_t i) const { return {prim_.positions[i], prim_.normals[i]}; }

    Rest cutTriangle(const Triangle& t) { return cut(t, openingsNear(centreOf(t), reachOf(t))); }

    Openings openingsNear(const glm::vec3& centre, float reach) const {
        Openings openings;
        for (const uint32_t i : boxes_.touching(centre - reach, centre + reach))
            if (i < geo_.tunnels.size())
                openings.tubes.push_back(&geo_.tunnels[i]);
            else
                openings.cuttings.push_back(&geo_.cuttings[i - geo_.tunnels.size()]);
        return openings;
    }

    // Adds what lies outside of all openings, but leaves a triangle that is outside as a whole to the caller.
    Rest cut(const Triangle& t, const Openings& around) {
        const glm::vec3 centre = centreOf(t);
        const float reach = reachOf(t);
        Openings near;
        std::ranges::copy_if(around.tubes, std::back_inserter(near.tubes),
                             [&](const TunnelShape* tube) { return nearTube(*tube, centre, reach); });
        for (const Cutting* cutting : around.cuttings) {
            const float depth = depthIn(*cutting, inPlan(centre));
            if (depth >= reach) return Rest::None;
            if (depth > -reach) near.cuttings.push_back(cutting);
        }
        if (near.tubes.empty() && near.cuttings.empty()) return Rest::All;
        if (reach < kFinest) {
            const auto holds = [&](const TunnelShape* tube) { return insideTube(*tube, centre, 0, -kGroundInTube); };
            const auto open = [&](const Cutting* cutting) { return insideCutting(*cutting, inPlan(centre)); };
            return std::ranges::any_of(near.tubes, holds) || std::ranges::any_of(near.cuttings, open) ? Rest::None : Rest::All;
        }

        const auto middle = [&](int i, int k) {
            return Corner{(t[i].pos + t[k].pos) / 2.f, glm::normalize(t[i].normal + t[k].normal)};
        };
        const Corner ab = middle(0, 1), bc = middle(1, 2), ca = middle(2, 0);
        const Triangle parts[] = {{t[0], ab, ca}, {ab, t[1], bc}, {ca, bc, t[2]}, {ab, bc, ca}};
        Rest rests[4];
        std::transform(std::begin(parts), std::end(parts), rests, [&](const Triangle& part) { return cut(part, near); });
        if (std::all_of(rests, rests + 4, [&](Rest rest) { return rest == rests[0]; }) && rests[0] != Rest::Some) return rests[0];
        for (int i = 0; i < 4; ++i)
            if (rests[i] == Rest::All) add(parts[i]);
        return Rest::Some;
    }

    void add(const Triangle& t) {
        for (const Corner& c : t) prim_.indices.push_back(prim_.add(c.pos, c.normal, glm::vec2(c.pos.x, c.pos.z) / kRepeat));
    }

    XPrim& prim_;
    const GeoCache& geo_;
    const Terrain& terrain_;
    std::vector<uint32_t> vertices_;  // of the grid's points, where one was needed
    BoxGrid boxes_;                   // of the tunnels and then the cuttings, by their place in the lists
};

}  // namespace

void addGround(XPrim& prim, const Terrain& terrain, const GeoCache& geo) {
    if (terrain.resX >= 2 && terrain.resZ >= 2) Ground(prim, terrain, geo).build();
}
