/*
 * Imports heightmaps into a small crossing and checks the ground, the roads on it and the error
 * messages. The fixture writes a raw file of a few samples, importHeightmap stretches it between
 * the heights of black and white, and corner reads the result back at the terrain's four corners.
 * Those two heights come from the options or from a JSON side file next to the heightmap. The last
 * test does the same through the program's command line.
 */
#include "formats/terrain/heightmap.h"

#include <gtest/gtest.h>

#include <cmath>

#include "document/map_file.h"
#include "render/image.h"
#include "services/files.h"
#include "services/platform.h"
#include "services/process.h"
#include "support/maps.h"

namespace {

// KORVANTIS_HOME has to be set before a test starts, since a string cannot be made from a null
// pointer. The folder is declared before the paths because members are initialised in that order
// and the paths are built from it.
struct Heightmaps : testing::Test {
    // 16-bit samples, the northern row first.
    void raw(const std::vector<int>& samples) {
        std::string bytes;
        // Low byte first, so samples have to lie between 0 and 65535.
        for (const int sample : samples) bytes += {char(sample & 255), char(sample >> 8)};
        replaceFile(path, bytes);
    }
    // Column and row are 0 or 1, and row 0 is the northern edge.
    float corner(int column, int row) const {
        const Terrain& t = map.terrain;
        return (*t.heights)[size_t(row) * (t.resZ - 1) * t.resX + size_t(column) * (t.resX - 1)];
    }

    const std::string folder = std::getenv("KORVANTIS_HOME"), path = folder + "/hills.r16", side = folder + "/hills.json";
    Network map = crossingMap();
    std::string error;
};

}  // namespace

TEST_F(Heightmaps, StretchOverTheWholeMapNorthUp) {
    // Black is the higher end here: 13107 is a fifth of 65535 and gives 100 - 20 = 80, and 26214
    // is two fifths and gives 60. The middle of the map is the mean of the corners, (100 + 0 + 80
    // + 60) / 4 = 60.
    raw({0, 65535, 13107, 26214});
    const Terrain before = map.terrain;
    ASSERT_TRUE(importHeightmap(map, path, {.min = 100, .max = 0, .sidecar = false, .redrape = false}, &error)) << error;
    EXPECT_FLOAT_EQ(100, corner(0, 0));
    EXPECT_FLOAT_EQ(0, corner(1, 0));
    EXPECT_FLOAT_EQ(80, corner(0, 1));
    EXPECT_FLOAT_EQ(60, corner(1, 1));
    EXPECT_NEAR(60, map.terrain.heightAt(0, 0), 0.5f);
    EXPECT_FLOAT_EQ(100, map.terrain.maxH);
    EXPECT_EQ(before.resX, map.terrain.resX);
}

TEST_F(Heightmaps, TakeTheRoadsAlong) {
    // The ground rises from 0 in the west to 100 in the east, so the middle of the map comes to
    // lie at 50.
    raw({0, 65535, 0, 65535});
    map.roads[0].ctrl = {{-40, 90, 0}};  // left behind in the air
    map.nodes[3].pos = {9000, 5, 0};
    ASSERT_TRUE(importHeightmap(map, path, {.min = 0, .max = 100, .sidecar = false}, &error)) << error;
    EXPECT_NEAR(50, map.nodes[0].pos.y, 1);
    EXPECT_NEAR(100, map.nodes[3].pos.y, 1) << "beyond the terrain it is as high as at its border";
    for (const CurveSample& at : map.roadCurve(map.roads[0]).samples)
        EXPECT_NEAR(map.terrain.heightAt(at.pos.x, at.pos.z), at.pos.y, 0.3f) << at.s;
}

TEST_F(Heightmaps, BridgesAndTunnelsKeepTheirHeightOverTheGround) {
    // All samples are black, so the new ground is level at the minimum of 40.
    raw({0, 0, 0, 0});
    for (const float height : {6.f, -6.f}) {
        // A ramp, the bridge or tunnel, and a street that was left behind in the air.
        map = {};
        const uint32_t end = map.addNode({0, 0, 0}), top = map.addNode({100, height, 0});
        map.addRoad(end, top, lanesProfile({1}));
        // The first point is only 0.1 off the ground and counts as lying on it. The second is half
        // way up the ramp and has to keep its distance, so it ends at 43 for the bridge and at 37
        // for the tunnel.
        map.roads[0].ctrl = {{10, 0.1f, 0}, {50, height / 2, 0}};
        const uint32_t high = map.addRoad(top, map.addNode({200, height, 0}), lanesProfile({1}));
        map.addRoad(map.addNode({0, height, 90}), map.addNode({90, height, 90}), lanesProfile({1}));
        // A pier or a tunnel on the next road is what tells its height from a mistake. The third
        // road has the same height but neither of them, and drops to the ground.
        if (height > 0)
            map.piers.push_back({.id = map.nextId++, .road = high, .s = 50});
        else
            map.tunnels.push_back({.id = map.nextId++, .road = high, .s0 = 20, .s1 = 80});
        ASSERT_TRUE(importHeightmap(map, path, {.min = 40, .max = 50, .sidecar = false}, &error)) << error;
        const auto heightAt = [&](size_t road, float x) {
            const Curve curve = map.roadCurve(map.roads[road]);
            return curve.at(curve.closest({x, 0, 0})).pos.y;
        };
        for (const auto& [y, over] : {std::pair(heightAt(0, 0), 0.f),
                                      {heightAt(0, 10), 0},
                                      {heightAt(0, 50), height / 2},
                                      {heightAt(0, 100), height},
                                      {heightAt(1, 200), height},
                                      {heightAt(2, 0), 0}})
            EXPECT_NEAR(40 + over, y, 0.15f) << height;
    }
}

// Grey and colours of 16 bits, the high byte first, with a comment in the way.
TEST_F(Heightmaps, DeepPnmPicturesKeepTheirValues) {
    // With white at 65535 a height equals its sample, here 4660. A reader that kept only the high
    // byte would give 18 * 257 = 4626.
    const struct { const char *kind, *pixel; } cases[] = {{"P5", "\x12\x34"}, {"P6", "\x12\x34\x12\x34\x12\x34"}};
    for (const auto& c : cases) {
        std::string file = std::string(c.kind) + "\n# 65535 m\n2 2\n65535\n";
        for (int i = 0; i < 4; ++i) file += c.pixel;
        const std::string picture = folder + "/deep.pnm";
        replaceFile(picture, file);
        ASSERT_TRUE(importHeightmap(map, picture, {.min = 0, .max = 65535}, &error)) << error;
        EXPECT_NEAR(0x1234, corner(0, 0), 0.1f) << c.kind;
        EXPECT_NEAR(0x1234, corner(1, 1), 0.1f) << c.kind;
    }
    replaceFile(folder + "/cut.hdr", "#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 600 +X 600\n\x02\x02");
    EXPECT_FALSE(importHeightmap(map, folder + "/cut.hdr", {}, &error));
    EXPECT_EQ("cannot read image: Radiance pictures are not supported", error);
}

TEST_F(Heightmaps, PicturesOfAnyShapeServe) {
    Image picture(5, 2);
    // Grey runs from 0 to 4 * 51 + 51 = 255. The north-eastern pixel has 204, which is 0.8 of
    // white and so 80 of the default 100 m.
    for (int x = 0; x < 5; ++x)
        for (int y = 0; y < 2; ++y) picture.pixel(x, y)[0] = picture.pixel(x, y)[1] = picture.pixel(x, y)[2] = x * 51 + 51 * y;
    const std::string png = folder + "/ramp.png";
    ASSERT_TRUE(savePng(picture, png));
    ASSERT_TRUE(importHeightmap(map, png, {.redrape = false}, &error)) << error;
    EXPECT_FLOAT_EQ(0, corner(0, 0));
    EXPECT_FLOAT_EQ(80, corner(1, 0));
    EXPECT_FLOAT_EQ(100, corner(1, 1));
    EXPECT_EQ(0, map.nodes[0].pos.y) << "left where it was";
}

TEST_F(Heightmaps, TheSideFileGivesTheRangeItCan) {
    // West is black and east is white, so the two northern corners show the range that was used.
    raw({0, 65535, 0, 65535});
    // A height missing from the side file is taken from the options, 1 and 2. One of the wrong
    // type, or too large for a float, makes the whole file count for nothing, even a good
    // maxHeight beside it. The import itself still succeeds.
    const struct {
        const char* text;
        float black, white;
    } cases[] = {
        {R"({"minHeight":-20,"maxHeight":30,"more":[]})", -20, 30},
        {R"({"maxHeight":30})", 1, 30},
        {R"({"minHeight":"low","maxHeight":30})", 1, 2},
        {R"({"minHeight":1e200})", 1, 2},
        {"[5]", 1, 2},
        {"{", 1, 2},
    };
    for (const auto& c : cases) {
        replaceFile(side, c.text);
        ASSERT_TRUE(importHeightmap(map, path, {.min = 1, .max = 2}, &error)) << error;
        EXPECT_FLOAT_EQ(c.black, corner(0, 0)) << c.text;
        EXPECT_FLOAT_EQ(c.white, corner(1, 0)) << c.text;
    }
}

TEST_F(Heightmaps, OtherFilesAreRefused) {
    // Two bytes make a sample, so 8 bytes are a square of 2 by 2 and an odd byte after them is
    // ignored. Six bytes are three samples, and a single sample is too few. The ending counts in
    // lower case only: A.RAW goes to the picture reader. A null error means that the import
    // succeeds.
    const struct {
        const char* name;
        size_t bytes;
        const char* error;
    } cases[] = {
        {"a.raw", 8, nullptr},
        {"a.raw", 9, nullptr},
        {"a.raw", 6, "a RAW heightmap must be square, 16-bit little-endian"},
        {"a.raw", 2, "a RAW heightmap must be square, 16-bit little-endian"},
        {"A.RAW", 8, "cannot read image: "},
        {"none/a.r16", 0, "a RAW heightmap must be square, 16-bit little-endian"},
        {"none/a.png", 0, "cannot read image: "},
    };
    for (const auto& c : cases) {
        replaceFile(folder + "/" + c.name, std::string(c.bytes, 'x'));
        const std::string before = networkToString(map, -1, true);
        EXPECT_EQ(!c.error, importHeightmap(map, folder + "/" + c.name, {}, &error)) << c.name << " " << c.bytes;
        if (!c.error) continue;
        EXPECT_EQ(0u, error.find(c.error)) << error;
        // A refused file must leave the map exactly as it was.
        EXPECT_EQ(before, networkToString(map, -1, true));
    }
}

// Where every metre has its own grey, white stands for 65 km.
TEST_F(Heightmaps, OnlyHeightsThatAreReachedCount) {
    // One step of grey is one metre. The limit of 10 km applies to the highest sample present, so
    // 9000 passes although white would lie far above it.
    const HeightmapImportOptions metres{.min = 0, .max = 65535, .sidecar = false};
    raw({0, 200, 699, 9'000});
    EXPECT_TRUE(importHeightmap(map, path, metres, &error)) << error;
    EXPECT_NEAR(699, corner(0, 1), 0.1f);
    raw({0, 200, 699, 11'000});
    EXPECT_FALSE(importHeightmap(map, path, metres, &error));
    EXPECT_EQ("the ground would reach beyond 10 km: check the heights of black and white", error);
}

TEST_F(Heightmaps, TheCommandChangesTheMapsFile) {
    raw({0, 0, 65535, 65535});
    replaceFile(side, R"({"maxHeight":30})");
    const std::string file = folder + "/ground.json";
    ASSERT_TRUE(saveNetwork(map, file, &error)) << error;
    // The cases run in this order on one map file. Without heights the side file sets the upper
    // end to 30, and heights on the command line win over it. The code is 1 when the import fails
    // and 2 when the arguments make no sense.
    const struct {
        std::vector<std::string> heights;
        int code;
        const char* output;
    } cases[] = {
        {{}, 0, "imported a ground from 0.0 to 30.0 m -> "},
        {{"10", "60"}, 0, "imported a ground from 10.0 to 60.0 m -> "},
        {{"-5", "12.5"}, 0, "imported a ground from -5.0 to 12.5 m -> "},
        {{"0", "1e9"}, 1, ""},
        {{"-5"}, 2, ""},
        {{"low", "high"}, 2, ""},
    };
    for (const auto& c : cases) {
        std::vector<std::string> arguments = {executableFolder() + "/korvantis", "--import-heightmap", file, path};
        arguments.insert(arguments.end(), c.heights.begin(), c.heights.end());
        const ProcessResult run = runProcess(arguments);
        EXPECT_EQ(c.code, run.code) << run.errors;
        // An empty expectation matches any output, so the failing cases are told by their code
        // alone.
        EXPECT_TRUE(run.output.starts_with(c.output)) << run.output;
    }
    ASSERT_TRUE(loadNetwork(map, file, &error));
    // Left by the third case: the three failing runs after it did not touch the file.
    EXPECT_FLOAT_EQ(12.5f, map.terrain.maxH);
}
