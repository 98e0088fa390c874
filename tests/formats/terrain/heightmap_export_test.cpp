/*
 * Exports a terrain as a heightmap and checks both the way back through importHeightmap and the
 * refusals that protect files. One export makes a picture, a raw file and a JSON side file that
 * share a base name, so their names can clash with each other or with a map.
 */
#include "formats/terrain/heightmap_export.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "formats/terrain/heightmap.h"
#include "services/files.h"
#include "support/maps.h"

TEST(HeightmapExport, ComesBackAsTheSameGround) {
    const Network hills = tunnelMap();
    const std::string folder = testing::TempDir() + "korvantis heights";
    std::string error;
    ASSERT_TRUE(exportHeightmap(hills.terrain, folder + "/hills.png", &error)) << error;
    // The import gets no range, so it has to come from the side file.
    for (const char* file : {"/hills.png", "/hills.r16"}) {
        Network flat;
        ASSERT_TRUE(importHeightmap(flat, folder + file, {}, &error)) << error;
        for (size_t i = 0; i < hills.terrain.heights->size(); ++i)
            ASSERT_NEAR((*hills.terrain.heights)[i], (*flat.terrain.heights)[i], 0.001f) << file << " at " << i;
    }
    std::filesystem::remove_all(folder);
}

TEST(HeightmapExport, NeverReplacesTheMapOfTheSameName) {
    const std::string folder = testing::TempDir();
    replaceFile(folder + "town.json", "{\"roads\": []}");
    std::string error, text;
    EXPECT_FALSE(exportHeightmap({}, folder + "town.png", &error));
    EXPECT_NE(std::string::npos, error.find("town.json")) << error;
    EXPECT_TRUE(readFile(folder + "town.json", text));
    EXPECT_EQ("{\"roads\": []}", text);
    // The clash is found before anything is written, so the picture is missing too.
    EXPECT_FALSE(readFile(folder + "town.png", text));
    std::remove((folder + "town.json").c_str());
}

TEST(HeightmapExport, NeverWritesOneOfItsFilesOverAnother) {
    // The picture would get the very name that the raw file needs.
    const std::string path = testing::TempDir() + "doubled.r16";
    std::string error;
    EXPECT_FALSE(exportHeightmap(Terrain(), path, &error));
    EXPECT_NE(std::string::npos, error.find("two files of this export would have that name")) << error;
    EXPECT_FALSE(std::filesystem::exists(path));
}
