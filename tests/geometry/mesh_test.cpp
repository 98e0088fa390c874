#include "geometry/mesh.h"

#include <gtest/gtest.h>

#include <glm/geometric.hpp>

TEST(Mesh, BoxWallsLookOutwardsWhicheverWayItsAxesTurn) {
    for (const glm::vec3& axisB : {glm::vec3(0, 0, 1), glm::vec3(0, 0, -1)}) {
        MeshData mesh;
        box(mesh, {10, 0, 5}, {3, 0, 0}, axisB, 2, 1, 0, 4, kSideTint, kMaterialConcrete);
        EXPECT_EQ(20u, mesh.surfVerts.size());
        EXPECT_EQ(30u, mesh.surfIndices.size());
        for (const SurfVtx& v : mesh.surfVerts) EXPECT_GT(glm::dot(v.normal, v.pos - glm::vec3(10, 2, 5)), 0);
    }
}

TEST(Mesh, TagsCoverThePaintOfTheirScopeOnly) {
    MeshData mesh;
    const auto triangle = [&] {
        for (int i = 0; i < 3; ++i) mesh.markIndices.push_back(addM(mesh, {}, kUp, {}, kRectWhite, {}));
    };
    const TagContext context(7);
    { TagScope nothingPainted(mesh); }
    {
        TagScope scope(mesh, {.kind = static_cast<uint8_t>(MarkKind::Arrow)});
        triangle();
        scope.tag.turns = 2;
    }
    {
        TagScope scope(mesh);
        triangle();
        triangle();
    }

    ASSERT_EQ(2u, mesh.tags.size());
    EXPECT_EQ(0u, mesh.tags[0].first);
    EXPECT_EQ(3u, mesh.tags[0].end);
    EXPECT_EQ(2, mesh.tags[0].turns);
    EXPECT_EQ(7u, mesh.tags[0].road);
    EXPECT_EQ(3u, mesh.tags[1].first);
    EXPECT_EQ(9u, mesh.tags[1].end);
}
