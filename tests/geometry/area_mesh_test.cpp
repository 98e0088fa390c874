#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <limits>

#include "support/maps.h"
#include "support/road_build.h"

namespace {

Network mapWithArea(Area::Kind kind, std::vector<glm::vec2> outline) {
    Network map = straightRoadMap(lanesProfile({-1, 1}));
    Area area;
    area.id = map.nextId++;
    area.road = map.roads.front().id;
    area.kind = kind;
    area.pts = std::move(outline);
    map.areas.push_back(area);
    return map;
}

struct Measures {
    float top = 0;       // m2
    float walls = 0;     // m2
    float outwards = 0;  // m3: what the walls enclose by their normals, negative when they look inwards
};

Measures measure(const MeshData& mesh) {
    Measures sum;
    for (size_t i = 0; i < mesh.surfIndices.size(); i += 3) {
        const SurfVtx &a = mesh.surfVerts[mesh.surfIndices[i]], &b = mesh.surfVerts[mesh.surfIndices[i + 1]],
                      &c = mesh.surfVerts[mesh.surfIndices[i + 2]];
        const float area = glm::length(glm::cross(b.pos - a.pos, c.pos - a.pos)) / 2;
        (a.normal.y > 0.5f ? sum.top : sum.walls) += area;
        if (a.normal.y < 0.5f) sum.outwards += area * glm::dot(a.normal, (a.pos + b.pos + c.pos) / 3.f) / 2;
    }
    return sum;
}

}  // namespace

TEST(AreaMesh, IslandIsClosedHoweverItsOutlineWasDrawn) {
    const std::vector<glm::vec2> square = {{20, -1}, {23.5f, -1}, {23.5f, 1}, {20, 1}};
    const std::vector<glm::vec2> notched = {{20, -1}, {24, -1}, {24, 1}, {22, 0}, {20, 1}};
    for (const auto& [outline, plan] : {std::pair(square, 7.f), std::pair(notched, 6.f)}) {
        for (const bool reversed : {false, true}) {
            auto points = outline;
            if (reversed) std::reverse(points.begin(), points.end());
            const Measures m = measure(buildPhases(mapWithArea(Area::Kind::Island, points), {buildIslands}));
            EXPECT_NEAR(m.top, plan, 0.1f);
            EXPECT_NEAR(m.outwards, plan * 0.15f, 0.01f);
        }
    }
}

TEST(AreaMesh, PaintedAreaIsOneMarking) {
    const MeshData mesh = buildPhases(mapWithArea(Area::Kind::Painted, {{20, -2}, {40, -2}, {40, 2}, {20, 2}}), {paintAreas});
    ASSERT_EQ(mesh.tags.size(), 1u);
    EXPECT_EQ(mesh.tags[0].kind, static_cast<uint8_t>(MarkKind::Hatching));
    EXPECT_FLOAT_EQ(mesh.tags[0].s0, 20);
    EXPECT_FLOAT_EQ(mesh.tags[0].s1, 40);
    const Box box = boundsOf(mesh, mesh.tags[0]);  // the stripes stay inside the outline's line
    EXPECT_LT(glm::distance(box.hi - box.lo, glm::vec3(20.15f, 0, 4.15f)), 0.001f);
    EXPECT_EQ(mesh.markIndices.size() / 6, 48u + 9u);  // an outline of 48 m, stripes 2.5 m apart
}

TEST(AreaMesh, DamagedOutlinesAreLeftOut) {
    const float nan = std::numeric_limits<float>::quiet_NaN(), inf = std::numeric_limits<float>::infinity();
    const std::vector<glm::vec2> outlines[] = {{{1, 1}, {2, 2}},
                                               {{0, 0}, {nan, 0}, {5, 5}},
                                               {{0, 0}, {inf, 0}, {5, 5}},
                                               {{0, 0}, {1e9f, 0}, {5, 5}},
                                               {{0, 0}, {10, 2000}, {20, 0}}};
    for (const auto& outline : outlines) {
        for (const Area::Kind kind : {Area::Kind::Island, Area::Kind::Painted}) {
            const MeshData mesh = buildPhases(mapWithArea(kind, outline), {buildIslands, paintAreas});
            EXPECT_TRUE(mesh.surfVerts.empty() && mesh.markVerts.empty());
        }
    }
}
