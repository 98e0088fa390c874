#include "geometry/sign_mesh.h"

#include <gtest/gtest.h>

#include "model/sign_catalogue.h"
#include "support/catalogue.h"
#include "support/maps.h"
#include "support/road_build.h"

TEST(SignMesh, PlateStandsOnItsPostAndLooksAhead) {
    MeshData mesh;
    buildSignGeometry(signIndex("stop"), 0, {10, 0, 5}, {0, 0, 1}, mesh);
    ASSERT_EQ(mesh.signVerts.size(), 8u);
    const glm::vec3 topLeft = mesh.signVerts[0].pos;  // of somebody who looks north at it
    EXPECT_LT(glm::distance(topLeft, glm::vec3(9.6f, 2.55f, 5.012f)), 0.001f);
    EXPECT_FLOAT_EQ(mesh.signVerts[4].params.w, 1);  // the back
    const Box post = surfaceBounds(mesh);
    EXPECT_NEAR(post.lo.y, -0.3f, 0.001f);
    EXPECT_NEAR(post.hi.y, 2.31f, 0.001f);
    EXPECT_LT(post.hi.z, 5);
}

TEST(SignMesh, SignalHeadIsAModelWhereThereIsOne) {
    const int signal = signIndex("traffic_light");
    MeshData plate, model;
    buildSignGeometry(signal, 0, {}, {1, 0, 0}, plate);
    const ScopedCatalogue models({"traffic-light"});
    buildSignGeometry(signal, 0, {}, {1, 0, 0}, model);
    EXPECT_EQ(plate.signVerts.size(), 8u);
    EXPECT_TRUE(plate.instances.empty());
    EXPECT_TRUE(model.signVerts.empty());
    EXPECT_EQ(model.instances.size(), 1u);
}

TEST(SignMesh, DriversReadTheSignsOfTheirDirection) {
    Network map = straightRoadMap(lanesProfile({-1, 1}));
    for (const int facing : {1, -1}) {
        Sign sign;
        sign.road = map.roads.front().id;
        sign.s = 500;  // beyond the end: stands at it
        sign.lateral = 4;
        sign.facing = facing;
        map.signs = {sign};
        const MeshData mesh = buildPhases(map, {buildSigns});
        EXPECT_LT(glm::distance(mesh.signVerts.at(0).normal, glm::vec3(-facing, 0, 0)), 0.001f);
        EXPECT_NEAR(mesh.signVerts[0].pos.x, 100, 0.02f);
    }
    map.signs[0].kind = 99;
    EXPECT_TRUE(buildPhases(map, {buildSigns}).surfVerts.empty());
}

TEST(SignMesh, RoundaboutSignsTurnAsTheTrafficDoes) {
    const auto leftEdge = [](const char* kind, const char* country) {
        Network map = straightRoadMap(lanesProfile({-1, 1}));
        map.country = country;
        map.signs = {{.id = 90, .road = map.roads.front().id, .s = 50, .lateral = 4, .kind = signIndex(kind)}};
        const MarkVtx corner = buildPhases(map, {buildSigns}).signVerts.at(0);
        return corner.rect.x + corner.uv.x * corner.rect.z;
    };
    EXPECT_GT(leftEdge("roundabout", "GB"), leftEdge("roundabout", ""));
    EXPECT_EQ(leftEdge("stop", "GB"), leftEdge("stop", ""));
}
