#include "editor/underlay_pictures.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

Raster ground(int width, int height, float (*at)(int column, int row)) {
    Raster raster;
    raster.width = width;
    raster.height = height;
    for (int row = 0; row < height; ++row)
        for (int column = 0; column < width; ++column) raster.heights.push_back(at(column, row));
    return raster;
}

}  // namespace

TEST(UnderlayPictures, ReliefIsLitFromItsUpperLeft) {
    const auto grey = [](float (*at)(int, int), double pixel) {
        return int(reliefPicture(ground(9, 9, at), pixel).pixel(4, 4)[0]);
    };
    const int flat = grey([](int, int) { return 70.f; }, 1);
    EXPECT_EQ(190, flat);
    const auto facing = [](int column, int row) { return float(column + row); };
    EXPECT_GT(grey(facing, 2), flat);
    EXPECT_GT(grey(facing, 2), grey(facing, 20)) << "the same rise over larger pixels is less steep";
    EXPECT_LT(grey([](int column, int row) { return -float(column + row); }, 2), flat);

    const Image holes = reliefPicture(ground(3, 1, [](int column, int) { return column == 1 ? NAN : 5.f; }), 1);
    EXPECT_EQ(0, holes.pixel(1, 0)[3]);
    EXPECT_EQ(190, holes.pixel(0, 0)[0]);

    const Image large = reliefPicture(ground(10000, 7, [](int, int) { return 5.f; }), 1);
    EXPECT_EQ(3333, large.width);
    EXPECT_EQ(2, large.height);
}

TEST(UnderlayPictures, TheMeshLiesOnTheGround) {
    Terrain terrain;
    std::fill_n(terrain.mutableData(), size_t(terrain.resX) * terrain.resZ, 30.f);
    const double turned[] = {500, 0, -2, 10, 2, 0};  // a quarter turn, at 2 m a pixel
    const DrapedMesh mesh = drapedMesh(terrain, 100, 50, turned);
    ASSERT_EQ(13u * 9, mesh.positions.size());
    EXPECT_EQ(12u * 8 * 6, mesh.indices.size());
    EXPECT_FLOAT_EQ(400, mesh.positions.back().x);
    EXPECT_FLOAT_EQ(210, mesh.positions.back().z);
    for (const glm::vec3& p : mesh.positions) EXPECT_FLOAT_EQ(30.04f, p.y) << "also beyond the map";
    EXPECT_EQ(161u * 161, drapedMesh(terrain, 5000, 3000, turned).positions.size());
}

TEST(UnderlayPictures, PointsAreColouredByWhatTheirFileKnows) {
    PointCloud cloud;
    cloud.intensity = {100, 400, 0};
    cloud.classification = {2, 9, 7};
    const std::vector<glm::vec3> slope = {{0, 0, 0}, {0, 10, 0}, {0, 5, 0}}, flat(3);
    const std::vector<uint8_t> byHeight = pointColours(cloud, slope, 0);
    EXPECT_EQ((std::vector<uint8_t>{68, 0, 84, 252, 232, 35, 33, 145, 140}), byHeight);
    EXPECT_EQ(byHeight, pointColours(cloud, slope, 3)) << "without colours of its own";
    EXPECT_EQ((std::vector<uint8_t>{33, 145, 140, 33, 145, 140, 33, 145, 140}), pointColours(cloud, flat, 0));
    EXPECT_EQ((std::vector<uint8_t>{127, 127, 127, 255, 255, 255, 0, 0, 0}), pointColours(cloud, slope, 1));
    EXPECT_EQ((std::vector<uint8_t>{166, 124, 82, 70, 130, 230, 205, 205, 205}), pointColours(cloud, slope, 2));
    cloud.rgb = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    EXPECT_EQ(cloud.rgb, pointColours(cloud, slope, 3));
}
