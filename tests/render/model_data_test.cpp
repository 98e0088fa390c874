#include "render/model_data.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "render/image.h"

namespace fs = std::filesystem;

namespace {

// A plate of two triangles. Its texture is named by a path of the artist's machine and lies elsewhere in the pack.
struct Plate : testing::Test {
    Plate() {
        fs::remove_all(pack);
        fs::create_directories(pack + "/Models");
        fs::create_directories(pack + "/Textures");
        std::ofstream(pack + "/Models/plate.mtl")
            << "newmtl leaf\nKd 0.2 0.4 0.6\nmap_Kd C:\\art\\Leaf.PNG\nnewmtl plain\nKd 0.2 0.4 0.6\n";
        std::ofstream(model) << "mtllib plate.mtl\nv 0 0 0\nv 1 0 0\nv 1 2 0\nv 0 2 0\nvt 0 0\nvt 1 0\nvt 1 1\nvt 0 1\n"
                                "usemtl leaf\nf 1/1 2/2 3/3\nusemtl plain\nf 1/1 3/3 4/4\n";
        Image leaf(2, 2);
        leaf.rgba = {255, 0, 0, 255, 255, 0, 0, 255, 0, 0, 255, 0, 0, 0, 255, 0};
        EXPECT_TRUE(savePng(leaf, pack + "/Textures/leaf.png"));
    }
    ~Plate() override { fs::remove_all(pack); }

    const std::string pack = testing::TempDir() + "korvantis-pack", model = pack + "/Models/plate.obj";
    ModelData data;
    std::string error;
};

}  // namespace

TEST_F(Plate, BringsItsPartsColoursAndTextures) {
    ASSERT_TRUE(loadModelData(model, pack, data, &error)) << error;
    ASSERT_EQ(2u, data.parts.size());
    ASSERT_EQ(1u, data.textures.size());
    for (const ModelPart& part : data.parts) {
        EXPECT_EQ(3u, part.indices.size());
        if (part.texture < 0) {
            EXPECT_FLOAT_EQ(0.4f, part.color.g);
            continue;
        }
        // The picture's first row is its top, and so is the texture coordinate 0.
        for (const ModelVertex& v : part.vertices) EXPECT_FLOAT_EQ(1 - v.pos.y / 2, v.uv.y);
    }
    Image leaf;
    ASSERT_TRUE(decodeTexture(data.textures[0], leaf.rgba, leaf.width, leaf.height));
    EXPECT_EQ(255, leaf.pixel(0, 0)[0]);
    EXPECT_EQ(0, leaf.pixel(0, 1)[3]);
    std::vector<uint8_t> bytes;
    std::string kind;
    EXPECT_TRUE(textureFileBytes(data.textures[0], bytes, kind));
    EXPECT_EQ("png", kind);
    EXPECT_EQ(fs::file_size(pack + "/Textures/leaf.png"), bytes.size());
}

TEST_F(Plate, SaysWhyAFileIsNoModel) {
    std::ofstream(pack + "/empty.obj") << "v 0 0 0\n";
    std::ofstream(pack + "/broken.glb") << "glTF but not really";
    for (const char* name : {"/empty.obj", "/broken.glb", "/missing.fbx"}) {
        error.clear();
        EXPECT_FALSE(loadModelData(pack + name, pack, data, &error)) << name;
        EXPECT_FALSE(error.empty()) << name;
        EXPECT_FALSE(loadModelData(pack + name, pack, data, nullptr)) << name;
    }
}
