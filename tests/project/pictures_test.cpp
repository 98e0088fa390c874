#include "project/pictures.h"

#include <gtest/gtest.h>

#include "model/network.h"

namespace {

// 400 m wide and 200 m deep; a lake covers the northern half.
ProjectWorld lakeside(int rotation) {
    ProjectWorld world{"", "", {0, 0}, rotation, std::make_shared<Network>()};
    Terrain& terrain = world.network->terrain;
    terrain.originX = -200;
    terrain.originZ = -100;
    terrain.setSize(400, 200);
    std::fill_n(terrain.mutableWater(), terrain.resX * (terrain.resZ / 2), 5.f);
    return world;
}

bool wet(const Image& image, float x, float y) {
    const uint8_t* c = image.pixel(int(x * float(image.width)), int(y * float(image.height)));
    return c[2] > c[1];  // more blue than green
}

}  // namespace

TEST(ProjectPictures, AMinimapHasItsMapsShapeAndNorthOnTop) {
    const Image image = renderMinimap(*lakeside(0).network, 64);
    EXPECT_EQ(64, image.width);
    EXPECT_EQ(32, image.height);
    EXPECT_TRUE(wet(image, 0.5f, 0.2f));
    EXPECT_FALSE(wet(image, 0.5f, 0.8f));
}

TEST(ProjectPictures, ATurnedMapIsDrawnAsItLies) {
    const struct {
        int rotation;
        glm::vec2 lake, land;
    } cases[] = {{0, {0.5f, 0.3f}, {0.5f, 0.7f}}, {1, {0.7f, 0.5f}, {0.3f, 0.5f}}, {3, {0.3f, 0.5f}, {0.7f, 0.5f}}};
    for (const auto& c : cases) {
        Project project;
        project.worlds = {lakeside(c.rotation)};
        const Image image = renderBlueprintProject(project, 96);
        EXPECT_EQ(c.rotation % 2, image.height > image.width);
        EXPECT_TRUE(wet(image, c.lake.x, c.lake.y)) << c.rotation;
        EXPECT_FALSE(wet(image, c.land.x, c.land.y)) << c.rotation;
    }
}
