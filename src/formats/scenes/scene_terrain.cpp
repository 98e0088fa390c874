#include "formats/scenes/scene_terrain.h"

#include <algorithm>
#include <array>
#include <glm/geometric.hpp>
#include <iterator>

#include "geometry/box_grid.h"
#include "geometry/cuttings.h"
#include "geometry/tunnel_shape.h"
#include "model/plane.h"

namespace {

constexpr float kDrop = 0.04f;   // m; roads that lie on the ground must win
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
    Ground(XPrim& prim, const GeoCache& geo) : prim_(prim), geo_(geo) {
        uint32_t id = 0;
        const auto add = [&](const auto& opening) {
            boxes_.set(id++, {opening.boxMin.x, 0, opening.boxMin.y}, {opening.boxMax.x, 0, opening.boxMax.y});
        };
        std::ranges::for_each(geo.tunnels, add);
        std::ranges::for_each(geo.cuttings, add);
    }

    void addTriangle(uint32_t a, uint32_t b, uint32_t c) {
        if ((geo_.tunnels.empty() && geo_.cuttings.empty()) || cutTriangle({corner(a), corner(b), corner(c)}) == Rest::All)
            prim_.indices.insert(prim_.indices.end(), {a, b, c});
    }

private:
    enum class Rest { None, Some, All };
    struct Openings {
        std::vector<const TunnelShape*> tubes;
        std::vector<const Cutting*> cuttings;
    };

    Corner corner(uint32_t i) const { return {prim_.positions[i], prim_.normals[i]}; }

    Rest cutTriangle(const Triangle& t) {
        const glm::vec3 centre = centreOf(t);
        const float reach = reachOf(t);
        Openings openings;
        for (const uint32_t i : boxes_.touching(centre - reach, centre + reach))
            if (i < geo_.tunnels.size())
                openings.tubes.push_back(&geo_.tunnels[i]);
            else
                openings.cuttings.push_back(&geo_.cuttings[i - geo_.tunnels.size()]);
        return cut(t, openings);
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
            const auto holds = [&](const TunnelShape* tube) { return insideTube(*tube, centre, 0); };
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
    BoxGrid boxes_;  // of the tunnels and then the cuttings, by their place in the lists
};

}  // namespace

void addGround(XPrim& prim, const Terrain& terrain, const GeoCache& geo) {
    if (terrain.resX < 2 || terrain.resZ < 2) return;
    const bool plane = !terrain.heights && geo.tunnels.empty() && geo.cuttings.empty();
    const int stepX = plane ? terrain.resX - 1 : 1, stepZ = plane ? terrain.resZ - 1 : 1;
    for (int j = 0; j < terrain.resZ; j += stepZ)
        for (int i = 0; i < terrain.resX; i += stepX) {
            const float height = terrain.heights ? (*terrain.heights)[size_t(j) * terrain.resX + i] : 0;
            const float x = terrain.originX + i * terrain.cell, z = terrain.originZ + j * terrain.cell;
            prim.add({x, height - kDrop, z}, terrain.normalAt(x, z), {x / kRepeat, z / kRepeat});
        }

    Ground ground(prim, geo);
    const uint32_t columns = (terrain.resX - 1) / stepX + 1, rows = (terrain.resZ - 1) / stepZ + 1;
    for (uint32_t row = 0; row + 1 < rows; ++row)
        for (uint32_t column = 0; column + 1 < columns; ++column) {
            const uint32_t a = row * columns + column, b = a + columns;
            ground.addTriangle(a, b, b + 1);
            ground.addTriangle(a, b + 1, a + 1);
        }
}
