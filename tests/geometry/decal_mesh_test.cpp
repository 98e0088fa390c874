#include "geometry/decal_mesh.h"

#include <gtest/gtest.h>

#include "support/maps.h"
#include "support/road_build.h"

namespace {

Decal decalAt(DecalKind kind, float s, float t, float rot) {
    Decal decal;
    decal.kind = kind;
    decal.s = s;
    decal.t = t;
    decal.rot = rot;
    return decal;
}

// Where the middle of the picture's upper edge lies.
glm::vec3 topOf(const MeshData& mesh) { return (mesh.markVerts[1].pos + mesh.markVerts[2].pos) / 2.f; }

}  // namespace

TEST(DecalMesh, LiesOnTheRoadInItsSizeAndTurn) {
    const Network map = straightRoadMap(lanesProfile({-1, 1}));
    const Curve curve = map.roadCurve(map.roads.front());
    const struct {
        DecalKind kind;
        float rot;
        glm::vec3 size, top;
    } cases[] = {
        {DecalKind::ArrowStraight, 0, {5, 0, 2.2034f}, {22.5f, 0, 1.75f}},
        {DecalKind::ArrowStraight, 180, {5, 0, 2.2034f}, {17.5f, 0, 1.75f}},
        {DecalKind::ArrowStraight, 90, {2.2034f, 0, 5}, {20, 0, 4.25f}},
        {DecalKind::ArrowStraightLeft, 0, {5, 0, 3.4122f}, {22.5f, 0, 1.75f}},  // lies on its side in the atlas
    };
    for (const auto& c : cases) {
        MeshData mesh;
        emitDecal(mesh, &curve, nullptr, decalAt(c.kind, 20, 1.75f, c.rot));
        ASSERT_EQ(mesh.tags.size(), 1u);
        const Box box = boundsOf(mesh, mesh.tags[0]);
        EXPECT_LT(glm::distance(box.hi - box.lo, c.size), 0.001f) << c.rot;
        EXPECT_LT(glm::distance(topOf(mesh), c.top), 0.001f) << c.rot;
        EXPECT_FLOAT_EQ(mesh.tags[0].s0, 17.5f);
        EXPECT_FLOAT_EQ(mesh.tags[0].s1, 22.5f);
    }
}

TEST(DecalMesh, RidesOnRaisedLanes) {
    Profile profile = lanesProfile({-1, 1});
    profile.lanes[1].height = 0.15f;
    const Network map = straightRoadMap(profile);
    const Curve curve = map.roadCurve(map.roads.front());
    Decal bike = decalAt(DecalKind::Bike, 20, 1.75f, 0);
    bike.length = 1.5f;
    MeshData mesh;
    emitDecal(mesh, &curve, &profile, bike);
    EXPECT_FLOAT_EQ(boundsOf(mesh, mesh.tags[0]).lo.y, 0.15f);
}

TEST(DecalMesh, FreeDecalLiesWhereItWasPut) {
    const TagContext context(7, 3);
    Decal decal = decalAt(static_cast<DecalKind>(42), 0, 0, 90);
    decal.pos = {100, 2, -50};
    MeshData mesh;
    emitDecal(mesh, nullptr, nullptr, decal);
    const MarkTag& tag = mesh.tags.at(0);
    EXPECT_EQ(tag.road, 0u);
    EXPECT_EQ(tag.lane, -1);
    EXPECT_EQ(tag.kind, static_cast<uint8_t>(MarkKind::Symbol));
    EXPECT_LT(glm::distance(topOf(mesh), glm::vec3(100, 2, -47.5f)), 0.001f);
}
