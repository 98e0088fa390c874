/*
 * Lays elevation models over a map's terrain with applyElevation and compares the ground, roads
 * and water with the heights the models were made from. The tile helper samples a height function
 * into a raster, so the right answer is known at any place. Several tests lay neighbouring tiles
 * one after the other, in both orders, and hand over the other tile as a neighbour, because the
 * result must not depend on which came first. The last tests cover pixels without data, turned
 * rasters and unusable ones.
 */
#include "formats/terrain/elevation.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "geometry/roads_on_land.h"
#include "model/terrain_sculpt.h"
#include "model/terrain_water.h"
#include "support/maps.h"

namespace {

// Heights are taken at the middles of the pixels, row by row. The six numbers place a pixel: x is
// the first plus column times the second plus row times the third, and z follows likewise from the
// other three. The side should be a multiple of the pixel, as the division is cut to a whole
// number.
ElevationModel tile(const std::function<float(double x, double z)>& height, double x, double z, double side, double pixel) {
    Raster raster;
    raster.width = raster.height = int(side / pixel);
    for (int row = 0; row < raster.height; ++row)
        for (int column = 0; column < raster.width; ++column)
            raster.heights.push_back(height(x + (column + 0.5) * pixel, z + (row + 0.5) * pixel));
    return {std::make_shared<Raster>(std::move(raster)), {x, pixel, 0, z, 0, pixel}, 0};
}

// Stays between 256 and 344 for x from -300 to 300, far above a ground near zero, so a spot that
// no model reached stands out.
float hills(double x, double z) { return float(300 + 14 * std::sin(x / 90) * std::cos(z / 70) + 0.1 * x); }

}  // namespace

// As surveys hand out their models: in squares that lie edge to edge.
TEST(Elevation, TilesMeetWithoutAWall) {
    const auto height = [](double x, double z) { return float(300 + 0.2 * x - 0.1 * z); };
    for (const double pixel : {1., 2., 5.}) {
        Network map;
        Terrain& ground = map.terrain;
        ground.originX = ground.originZ = -100;
        ground.setSize(200, 200);
        // Four tiles meet along x = 0 and z = 0. With pixels of 5 m the nearest middles lie at
        // -2.5 and 2.5, so the strip between them belongs to neither tile's samples. The tolerance
        // is what the slope of 0.2 climbs over one pixel.
        for (const double z : {-150., 0.})
            for (const double x : {-150., 0.}) applyElevation(map, tile(height, x, z, 150, pixel));
        for (float at = -99; at < 100; ++at) {
            EXPECT_NEAR(height(at, 0), ground.heightAt(at, 0), 0.2 * pixel) << pixel << " m, " << at;
            EXPECT_NEAR(height(0, at), ground.heightAt(0, at), 0.2 * pixel) << pixel << " m, " << at;
        }
    }
}

// A bridge where two tiles meet, in a map that is wider than both.
TEST(Elevation, RoadsLieAlikeWhicheverTileComesFirst) {
    Network map = bridgeMap();
    map.terrain.originX = map.terrain.originZ = -170;
    // The ground reaches 20 m beyond the tiles on each side, so the rows at z = -168 and 168 below
    // compare land that no model covers.
    map.terrain.setSize(640, 340);
    map.fillPiers(map.roads[0].id, kUsualPierSpacing);
    const std::vector<ElevationModel> tiles = {tile(hills, -150, -150, 300, 5), tile(hills, 150, -150, 300, 5)};

    Network once = map;
    Network land;
    land.terrain = map.terrain;
    // The yardstick: the land gets both tiles first, and the roads are then laid on it a single
    // time.
    for (const ElevationModel& each : tiles) applyElevation(land, each, tiles);
    layOnLand(once, land.terrain);
    for (const size_t first : {0, 1}) {
        Network town = map;
        for (const size_t i : {first, 1 - first}) applyElevation(town, tiles[i], {tiles[1 - i]}, true);
        for (size_t i = 0; i < map.roads.size(); ++i) {
            // The two curves can differ in length, so they are compared at equal shares of it and
            // not at equal distances.
            const Curve wanted = once.roadCurve(once.roads[i]), is = town.roadCurve(town.roads[i]);
            for (float share = 0; share <= 1; share += 0.02f)
                EXPECT_NEAR(wanted.at(share * wanted.length).pos.y, is.at(share * is.length).pos.y, 0.3f)
                    << first << " " << share;
        }
        for (float x = -169; x < 469; x += 5)
            for (const float z : {-168.f, -60.f, 60.f, 168.f})
                EXPECT_NEAR(once.terrain.heightAt(x, z), town.terrain.heightAt(x, z), 0.5f) << first << " " << x << " " << z;
    }
}

// A hill beside a street and a pond, both off the models but for the last one.
TEST(Elevation, WhatPeopleShapedStaysWhenTheNextTileComes) {
    const std::vector<ElevationModel> tiles = {tile(hills, -300, -300, 300, 5), tile(hills, 0, -300, 300, 5)};
    // The second number is z. Both places have a positive z, while the tiles end at z = 0.
    const glm::vec2 hill(60, 120), pond(-150, 150);
    // Four cases: either tile first, and that tile laid before or after the hill and the pond are
    // made.
    for (const size_t first : {0, 1})
        for (const size_t laidBefore : {0, 1}) {
            Network map = crossingMap();
            map.terrain.originX = map.terrain.originZ = -300;
            map.terrain.setSize(600, 600);
            const auto lay = [&](size_t i) { applyElevation(map, tiles[i], {tiles[1 - i]}, true); };
            if (laidBefore > 0) lay(first);
            // The shore is read before the brushes and, in half of the cases, before any tile, so
            // the pond's level has to rise with the ground later.
            const float foot = map.terrain.heightAt(hill.x, hill.y), shore = map.terrain.heightAt(pond.x, pond.y);
            sculptBrush(map.terrain, hill, 40, SculptMode::Raise, 10, 0);
            waterBrush(map.terrain, pond, 20, shore, false, 2);
            if (laidBefore == 0) lay(first);
            lay(1 - first);

            // Mean height of the ground to the north and south. The distances used, 45 and 25, lie
            // just outside the brushes of 40 and 20.
            const auto around = [&](const glm::vec2& p, float away) {
                return (map.terrain.heightAt(p.x, p.y - away) + map.terrain.heightAt(p.x, p.y + away)) / 2;
            };
            EXPECT_GT(map.terrain.heightAt(hill.x, hill.y), around(hill, 45) + 8) << foot << " " << first << laidBefore;
            EXPECT_NEAR(map.terrain.waterAt(pond.x, pond.y), around(pond, 25), 1) << first << laidBefore;
            EXPECT_NEAR(2, map.terrain.waterAt(pond.x, pond.y) - map.terrain.heightAt(pond.x, pond.y), 0.5f)
                << first << laidBefore;
        }
}

// Whoever sees a map lie too high corrects the height of its origin and lays the tiles again.
TEST(Elevation, TilesOfAnotherHeightMoveTheMapAsAWhole) {
    std::vector<ElevationModel> tiles = {tile(hills, -150, -150, 150, 5), tile(hills, 0, -150, 150, 5)};
    Network map = crossingMap();
    map.terrain.originX = map.terrain.originZ = -200;
    map.terrain.setSize(400, 400);
    const auto layBoth = [&] {
        for (const size_t i : {0, 1}) applyElevation(map, tiles[i], {tiles[1 - i]}, true);
    };
    layBoth();
    const Network before = map;
    // Both models get the new offset before either is laid, so while the first goes down its
    // neighbour already agrees with it. Then the land beyond the tiles moves by 250 as well.
    for (ElevationModel& each : tiles) each.heightOffset = -250;
    layBoth();
    for (size_t i = 0; i < map.nodes.size(); ++i) EXPECT_NEAR(before.nodes[i].pos.y - 250, map.nodes[i].pos.y, 0.2f) << i;
    for (float x = -190; x < 200; x += 20)
        for (float z = -190; z < 200; z += 20)
            EXPECT_NEAR(before.terrain.heightAt(x, z) - 250, map.terrain.heightAt(x, z), 0.5f) << x << " " << z;

    // One that alone gets another height leaves the rest of the map where it is.
    tiles[0].heightOffset = -247;
    applyElevation(map, tiles[0], {tiles[1]}, true);
    // The first place lies on the tile that was raised by 3, the second on the one that kept its
    // offset.
    EXPECT_NEAR(hills(-100, -100) - 247, map.terrain.heightAt(-100, -100), 0.1f);
    EXPECT_NEAR(hills(100, -100) - 250, map.terrain.heightAt(100, -100), 0.1f);
}

// Surveys have no heights over water. One lake lies on the map's edge.
TEST(Elevation, NoPitsAreLeftWhereAModelHasNoData) {
    // NAN stands for no data. The second lake is centred on x = 150, where the terrain ends, so it
    // has a shore on the map's side only.
    const auto lakes = [](double x, double z) {
        return std::min(std::hypot(x, z), std::hypot(x - 150, z)) < 30 ? NAN : hills(x, z);
    };
    Network map;
    map.terrain.originX = map.terrain.originZ = -150;
    map.terrain.setSize(300, 300);
    // The old ground waves within 5 m of zero. Kept under the lakes, it would leave holes about
    // 300 m deep.
    setGround(map.terrain, [](float x, float z) { return 5 * std::sin(x / 20) * std::cos(z / 30); });
    applyElevation(map, tile(lakes, -200, -200, 400, 2));
    for (const float x : {0.f, 20.f, 130.f, 150.f}) EXPECT_NEAR(hills(x, 0), map.terrain.heightAt(x, 0), 5) << x;
}

TEST(Elevation, TheGroundTakesTheHeightsItIsGiven) {
    Network map;
    Raster model;
    model.width = 11;
    model.height = 6;
    for (int row = 0; row < 6; ++row)
        for (int column = 0; column < 11; ++column) model.heights.push_back(20 + column - 2 * row);
    model.heights[0] = NAN;
    const auto raster = std::make_shared<Raster>(std::move(model));
    const ElevationModel placed{raster, {-5, 2, 0, -3, 0, 2}, 100};  // the middles of its pixels are at (-4, -2) to (16, 8)
    // Uneven ground beside the model is kept as it is, and so is the spot without data. On the
    // level map further down both are filled instead.
    setGround(map.terrain, [](float x, float) { return x > 17 ? x : 0; });
    const Terrain before = map.terrain;
    // One ground point falls on each pixel middle, and the one without data is not counted.
    EXPECT_EQ(11 * 6 - 1, applyElevation(map, placed));
    // Column 4 of row 0 holds 24, and the offset adds 100. The next check is column 10 of row 5,
    // which holds 20.
    EXPECT_FLOAT_EQ(124, map.terrain.heightAt(4, -2));
    EXPECT_FLOAT_EQ(120 + 10 - 10, map.terrain.heightAt(16, 8));
    EXPECT_FLOAT_EQ(0, map.terrain.heightAt(-4, -2)) << "no data";
    EXPECT_FLOAT_EQ(18, map.terrain.heightAt(18, 8)) << "hills beside it stay";
    // Terrain reaches its heights through a pointer, so a copy could share them. The new height
    // here is 20 + 7 - 4 + 100 = 123, and the copy must not see it.
    EXPECT_FLOAT_EQ(0, before.heightAt(10, 2));

    // Level ground goes on where the model ends.
    Network level;
    applyElevation(level, placed);
    EXPECT_FLOAT_EQ(124, level.terrain.heightAt(4, -2));
    EXPECT_NEAR(121, level.terrain.heightAt(20, 8), 2);
    EXPECT_NEAR(121, level.terrain.heightAt(-4, -2), 1.5f) << "no data";
    EXPECT_GT(level.terrain.heightAt(-500, 500), 110);

    applyElevation(map, {raster, {100, 0, -4, 100, 4, 0}, 0});  // a quarter turn, at twice the size
    // Rows now run towards smaller x and columns towards larger z. The middle of column 5 in row 2
    // therefore lands at (90, 122).
    EXPECT_FLOAT_EQ(20 + 5 - 4, map.terrain.heightAt(100 - 4 * 2.5f, 100 + 4 * 5.5f));

    // Here x and z both equal column plus row, so the pixels fall on one line and no place can be
    // traced back to a pixel. Nothing is laid.
    EXPECT_EQ(0, applyElevation(map, {raster, {0, 1, 1, 0, 1, 1}, 0}));
    EXPECT_EQ(0, applyElevation(map, {std::make_shared<Raster>(), placed.affine, 0}));
}
