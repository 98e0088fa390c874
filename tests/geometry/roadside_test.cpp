#include <gtest/gtest.h>

#include "model/catalog.h"
#include "support/catalogue.h"
#include "support/maps.h"
#include "support/road_build.h"

TEST(Roadside, RowsStandInsideTheirEdge) {
    const ScopedCatalogue models({"light-curved-double", "tree_default"});
    Network map = straightRoadMap(lanesProfile({-1, 1}), 70);
    Road& road = map.roads.front();
    road.lightsRight = road.treesLeft = true;
    road.lightModel = 9;  // beyond the last: the last
    road.treeSpacing = 30;
    const MeshData mesh = buildPhases(map, {placeRoadsideModels});

    const struct {
        const char* model;
        glm::vec3 foot;
    } expected[] = {{"light-curved-double", {14, 0, 3.05f}},
                    {"light-curved-double", {38, 0, 3.05f}},
                    {"light-curved-double", {62, 0, 3.05f}},
                    {"tree_default", {9.5f, 0, -2.2f}},
                    {"tree_default", {39.5f, 0, -2.2f}}};
    ASSERT_EQ(mesh.instances.size(), std::size(expected));
    for (size_t i = 0; i < std::size(expected); ++i) {
        EXPECT_EQ(mesh.instances[i].model, catalogIndex(expected[i].model));
        EXPECT_LT(glm::distance(glm::vec3(mesh.instances[i].transform[3]), expected[i].foot), 0.001f) << i;
    }
    const glm::vec3 arm = mesh.instances[0].transform * glm::vec4(0, 0, -1, 0);
    EXPECT_LT(arm.z, -0.9f);  // over the road
}

TEST(Roadside, MissingModelsLeaveNoGaps) {
    const ScopedCatalogue models({"tree_default"});
    Network map = straightRoadMap(lanesProfile({-1, 1}));
    map.roads.front().lightsRight = map.roads.front().treesLeft = true;
    for (const Instance& instance : buildPhases(map, {placeRoadsideModels}).instances)
        EXPECT_EQ(instance.model, catalogIndex("tree_default"));
}
