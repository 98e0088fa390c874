#include "formats/scenes/scene_terrain.h"

#include <algorithm>
#include <array>
#include <glm/geometric.hpp>
#include <iterator>

#include "geometry/box_grid.h"
#include "geometry/tunnel_shape.h"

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

class Ground {
public:
    Ground(XPrim& prim, const std::vector<TunnelShape>& tunnels) : prim_(prim), tunnels_(tunnels) {
        for (size_t i = 0; i < tunnels.size(); ++i)
            boxes_.set(uint32_t(i), {tunnels[i].boxMin.x, 0, tunnels[i].boxMin.y}, {tunnels[i].boxMax.x, 0, tunnels[i].boxMax.y});
    }

    void addTriangle(uint32_t a, uint32_t b, uint32_t c) {
        if (tunnels_.empty() || cutTriangle({corner(a), corner(b), corner(c)}) == Rest::All)
            prim_.indices.insert(prim_.indices.end(), {a, b, c});
    }

private:
    enum class Rest { None, Some, All };
    using Tubes = std::vector<const TunnelShape*>;

    Corner corner(uint32_t i) const { return {prim_.positions[i], prim_.normals[i]}; }

    Rest cutTriangle(const Triangle& t) {
        const glm::vec3 centre = centreOf(t);
        const float reach = reachOf(t);
        Tubes tubes;
        for (const uint32_t i : boxes_.touching(centre - reach, centre + reach)) tubes.push_back(&tunnels_[i]);
        return cut(t, tubes);
    }

    // Adds what lies outside of the tubes, but leaves a triangle that is outside as a whole to the caller.
    Rest cut(const Triangle& t, const Tubes& around) {
        const glm::vec3 centre = centreOf(t);
        const float reach = reachOf(t);
        Tubes tubes;
        std::copy_if(around.begin(), around.end(), std::back_inserter(tubes),
                     [&](const TunnelShape* tube) { return nearTube(*tube, centre, reach); });
        if (tubes.empty()) return Rest::All;
        if (reach < kFinest) {
            const auto holds = [&](const TunnelShape* tube) { return insideTube(*tube, centre, 0); };
            return std::any_of(tubes.begin(), tubes.end(), holds) ? Rest::None : Rest::All;
        }

        const auto middle = [&](int i, int k) {
            return Corner{(t[i].pos + t[k].pos) / 2.f, glm::normalize(t[i].normal + t[k].normal)};
        };
        const Corner ab = middle(0, 1), bc = middle(1, 2), ca = middle(2, 0);
        const Triangle parts[] = {{t[0], ab, ca}, {ab, t[1], bc}, {ca, bc, t[2]}, {ab, bc, ca}};
        Rest rests[4];
        std::transform(std::begin(parts), std::end(parts), rests, [&](const Triangle& part) { return cut(part, tubes); });
        if (std::all_of(rests, rests + 4, [&](Rest rest) { return rest == rests[0]; }) && rests[0] != Rest::Some) return rests[0];
        for (int i = 0; i < 4; ++i)
            if (rests[i] == Rest::All) add(parts[i]);
        return Rest::Some;
    }

    void add(const Triangle& t) {
        for (const Corner& c : t) prim_.indices.push_back(prim_.add(c.pos, c.normal, glm::vec2(c.pos.x, c.pos.z) / kRepeat));
    }

    XPrim& prim_;
    const std::vector<TunnelShape>& tunnels_;
    BoxGrid boxes_;  // of the tunnels, by their place in the list
};

}  // namespace

void addGround(XPrim& prim, const Terrain& terrain, const std::vector<TunnelShape>& tunnels) {
    if (terrain.resX < 2 || terrain.resZ < 2) return;
    const bool plane = !terrain.heights && tunnels.empty();
    const int stepX = plane ? terrain.resX - 1 : 1, stepZ = plane ? terrain.resZ - 1 : 1;
    for (int j = 0; j < terrain.resZ; j += stepZ)
        for (int i = 0; i < terrain.resX; i += stepX) {
            const float height = terrain.heights ? (*terrain.heights)[size_t(j) * terrain.resX + i] : 0;
            const float x = terrain.originX + i * terrain.cell, z = terrain.originZ + j * terrain.cell;
            prim.add({x, height - kDrop, z}, terrain.normalAt(x, z), {x / kRepeat, z / kRepeat});
        }

    Ground ground(prim, tunnels);
    const uint32_t columns = (terrain.resX - 1) / stepX + 1, rows = (terrain.resZ - 1) / stepZ + 1;
    for (uint32_t row = 0; row + 1 < rows; ++row)
        for (uint32_t column = 0; column + 1 < columns; ++column) {
            const uint32_t a = row * columns + column, b = a + columns;
            ground.addTriangle(a, b, b + 1);
            ground.addTriangle(a, b + 1, a + 1);
        }
}
