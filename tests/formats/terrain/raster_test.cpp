#include "formats/terrain/raster.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "formats/terrain/shrink.h"
#include "formats/terrain/wkt.h"
#include "render/image.h"
#include "services/files.h"
#include "support/tiff_file.h"

namespace fs = std::filesystem;

namespace {

struct Rasters : testing::Test {
    void SetUp() override {
        fs::remove_all(folder);
        fs::create_directories(folder);
    }
    std::string file(const std::string& name, const std::string& text) const {
        EXPECT_TRUE(replaceFile(folder + "/" + name, text));
        return folder + "/" + name;
    }
    Raster read(const std::string& name, bool heights = false) const {
        Raster raster;
        std::string error;
        EXPECT_TRUE(readRaster(folder + "/" + name, heights, raster, &error)) << error;
        return raster;
    }

    const std::string folder = std::string(std::getenv("KORVANTIS_HOME")) + "/rasters";
    const std::string png = [] {
        Image image(2, 1);
        image.rgba = {1, 2, 3, 255, 200, 200, 200, 255};
        return encodePng(image);
    }();
};

const char* const kWorld = "0.5\n0\n0\n-0.5\n1000.25\n2000.25\nmore";

}  // namespace

TEST_F(Rasters, PicturesGiveColoursOrHeights) {
    file("a.png", png);
    EXPECT_EQ((std::vector<uint8_t>{1, 2, 3, 255, 200, 200, 200, 255}), read("a.png").rgba);
    const Raster heights = read("a.png", true);
    EXPECT_EQ(200 * 257, heights.heights[1]);
    EXPECT_FALSE(heights.elevation || heights.georeferenced);
}

TEST_F(Rasters, InterlacedPicturesAreReadInTheirOrder) {
    static constexpr char kNine[] =
        "\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\3\0\0\0\3\x8\0\0\0\1\x4\x44\xda\xf5\0\0\0\x17IDAT\x78\x9c\x63\xe0\x62\x90\x63\x70"
        "\x8b\x62\x10\x61\x8"
        "\x60\xd0\x30\xb2\x1\0\x0b\x1d\x1\xc3\x49\x58\x8c\x88\0\0\0\0IEND\xae\x42\x60\x82";
    const std::string bytes(kNine, sizeof kNine - 1);
    file("nine.png", bytes);
    const Raster colours = read("nine.png"), heights = read("nine.png", true);
    ASSERT_EQ(9u, heights.heights.size());
    for (int i = 0; i < 9; ++i) {
        EXPECT_EQ(10 * (i + 1), colours.rgba[4 * i]);
        EXPECT_EQ(10 * (i + 1) * 257, heights.heights[i]);
    }

    Raster cut;
    std::string error;
    EXPECT_FALSE(readRaster(file("cut.png", bytes.substr(0, 50)), false, cut, &error));
    EXPECT_EQ("cannot decode the image: it ends early", error);
}

TEST_F(Rasters, APictureThatIsReadInBandsIsWhole) {
    constexpr int kWidth = 1601, kHeight = 1207, kMostSide = 200;
    Image image(kWidth, kHeight);
    for (size_t i = 0; i < image.rgba.size(); ++i) image.rgba[i] = uint8_t(i * i / 977);
    file("large.png", encodePng(image));
    Raster read;
    ASSERT_TRUE(readRaster(folder + "/large.png", false, read, nullptr, kMostSide));
    EXPECT_EQ(9, read.shrink);
    std::vector<uint8_t> expected(4 * 177 * 134);
    shrinkPixels(kWidth, kHeight, 9, pixelsOf(image.rgba.data(), kWidth), expected.data());
    EXPECT_TRUE(expected == read.rgba);
}

TEST_F(Rasters, WorldFilesAreFoundBesideThePicture) {
    const struct {
        const char *picture, *side;
        bool found;
    } cases[] = {
        {"Photo.PNG", "Photo.pgw", true},  {"Photo.PNG", "Photo.PGW", false}, {"scan.jpeg", "scan.jgw", true},
        {"scan.jpeg", "scan.jpegw", true}, {"scan.jpeg", "scan.wld", true},   {"plain", "plain.xxw", true},
        {"plain", "plain.xw", true},       {"scan.png", "other.pgw", false},
    };
    for (const auto& c : cases) {
        SetUp();
        file(c.picture, png);
        file(c.side, kWorld);
        const Raster raster = read(c.picture);
        EXPECT_EQ(c.found, raster.georeferenced) << c.picture << " " << c.side;
        if (!c.found) continue;
        EXPECT_EQ((std::vector<double>{1000, 0.5, 0, 2000.5, 0, -0.5}),
                  std::vector<double>(raster.transform, raster.transform + 6));
        EXPECT_EQ(std::string("placed by its world file (") + c.side + ")", raster.note);
    }
    file("two.png", png);
    file("two.wld", "1 2 3 4 5");
    file("two.pgw", kWorld);
    EXPECT_EQ("placed by its world file (two.pgw)", read("two.png").note);
}

TEST_F(Rasters, ProjectionFilesNameTheSystemUnlessTheFileDoes) {
    TiffFile tiff(1, 1, 8);
    tiff.blocks = {"x"};
    const auto text = [](const std::vector<uint8_t>& bytes) { return std::string(bytes.begin(), bytes.end()); };
    file("a.tif", text(tiff.bytes()));
    file("a.prj", R"(PROJCS["WGS_1984_UTM_Zone_33S",GEOGCS["GCS_WGS_1984"]])");
    EXPECT_EQ(32733, read("a.tif").epsg);
    file("a.tif", text(tiff.set(34735, {1, 1, 0, 1, 3072, 0, 1, 25832}, TiffFile::kShort).bytes()));
    EXPECT_EQ(25832, read("a.tif").epsg);
}

TEST_F(Rasters, PicturesPlacedInFeetAreAsLargeAsTheyAre) {
    file("a.png", png);
    file("a.pgw", kWorld);
    const char* const systems[] = {
        R"(PROJCS["NAD_1983_UTM_Zone_17N",GEOGCS["y",SPHEROID["s",6378137,298],UNIT["Degree",0.0174]],UNIT["Foot",0.3048]])",
        R"(PROJCRS["UTM zone 17N",BASEGEOGCRS["y",ELLIPSOID["s",6378137,298,LENGTHUNIT["metre",1]]],CS[Cartesian,2],
           AXIS["easting",east,ORDER[1],LENGTHUNIT["foot",0.3048]]])",
    };
    for (const char* const system : systems) {
        file("a.prj", system);
        const Raster raster = read("a.png");
        EXPECT_EQ(32617, raster.epsg);
        EXPECT_NEAR(304.8, raster.transform[0], 1e-6);
        EXPECT_NEAR(0.1524, raster.transform[1], 1e-6);
        EXPECT_NEAR(-0.1524, raster.transform[5], 1e-6);
    }
}

TEST(Wkt, TheCodeIsThatOfTheSystemAndNotOfItsParts) {
    const struct {
        const char* text;
        int epsg;
    } cases[] = {
        {R"(PROJCS["x",GEOGCS["y",AUTHORITY["EPSG","4326"]],AUTHORITY["EPSG","32632"]])", 32632},
        {R"(COMPD_CS["x",PROJCS["x",AUTHORITY["EPSG",25832]],VERT_CS["h",AUTHORITY["EPSG","7837"]],AUTHORITY["EPSG","5555"]])",
         25832},
        {R"(COMPD_CS["x",PROJCS["x",AUTHORITY["EPSG","2903"]],VERTCS["h",AUTHORITY["EPSG","5703"]]])", 2903},
        {R"(GEOGCS["y [deg]",UNIT["degree",0.017,AUTHORITY["EPSG","9122"]],AUTHORITY["EPSG","4326"]])", 4326},
        {R"(PROJCS["x",GEOGCS["y",AUTHORITY["EPSG","4326"]],UNIT["foot",0.3048,AUTHORITY["EPSG","9002"]]])", 0},
        {R"(PROJCS["x",AUTHORITY["EPSG","99999999999999999999"]])", 0},
        {R"(PROJCS["x",AUTHORITY["EPSG","12)", 0},
        {R"(AUTHORITY["ESRI","102100"])", 0},
        {R"(PROJCRS["x",BASEGEOGCRS["y",ID["EPSG",4326]],CS[Cartesian,2],UNIT["metre",1],ID["EPSG",3857]])", 3857},
        {"", 0},
    };
    for (const auto& c : cases) EXPECT_EQ(c.epsg, epsgOfWkt(c.text)) << c.text;
    EXPECT_EQ(32633, epsgOfDescription(R"(PROJCS["WGS_1984_UTM_Zone_33N",UNIT["metre",1,AUTHORITY["EPSG","9001"]]])"));
    const std::string degrees = R"(GEOGCS["GCS_WGS_1984",DATUM["D",SPHEROID["WGS_1984",6378137.0,298.257223563]]])";
    EXPECT_EQ(4326, epsgOfDescription(degrees));
    EXPECT_EQ(0, epsgOfDescription(R"(GEOGCS["GCS_Deutsches",SPHEROID["Bessel_1841",6377397.155,299.1528128]])"));
    EXPECT_EQ(3857, epsgOfDescription("PROJCS[\"WGS_1984_Web_Mercator_Auxiliary_Sphere\"," + degrees + "]"));
    EXPECT_EQ(0, epsgOfDescription("PROJCS[\"ETRS_1989_LAEA\"," + degrees + "]"));
    EXPECT_EQ(32632, epsgOfUtmName("ETRS_1989_UTM_Zone_32N"));
    EXPECT_EQ(32705, epsgOfUtmName("UTM zone x, utm zone 5s"));
    EXPECT_EQ(0, epsgOfUtmName("UTM zone 999999999999N, UTM zone 32"));
    // Zones of the same name on the ellipsoid that Europe used before.
    EXPECT_EQ(0, epsgOfUtmName(R"(PROJCS["ED50 / UTM zone 33N",GEOGCS["ED50",SPHEROID["International 1924",6378388,297]]])"));
    EXPECT_EQ(0, epsgOfUtmName(R"(PROJCRS["ED50 / UTM zone 33N",ELLIPSOID["International 1924", 6378388, 297]])"));
    EXPECT_EQ(32633, epsgOfUtmName(R"(PROJCS["WGS_1984_UTM_Zone_33N",SPHEROID["WGS_1984",6378137.0,298.257223563]])"));
}

TEST_F(Rasters, UnreadableFilesGiveOneSentence) {
    const struct {
        std::string path, error;
    } cases[] = {
        {folder + "/none.png", "cannot read " + folder + "/none.png"},
        {file("empty.tif", ""), "cannot read " + folder + "/empty.tif"},
        {folder, "cannot read " + folder},
        {"/dev/zero", "cannot read /dev/zero"},
        {file("text.png", "no picture"), "cannot decode the image: "},
        {file("text.tif", "no picture"), "not a TIFF file"},
        {file("huge.bmp", std::string("BM\0\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\x60\x4f\x90\1\x60\x4f\0\0\1\0\x18\0", 30) +
                              std::string(60, '\0')),
         "image too large (over 400 megapixels)"},
    };
    for (const auto& c : cases) {
        Raster raster;
        std::string error;
        EXPECT_FALSE(readRaster(c.path, false, raster, &error)) << c.path;
        EXPECT_EQ(0u, error.find(c.error)) << error;
    }
}
