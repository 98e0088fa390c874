/*
 * Reads small LAS point clouds, put together byte by byte, and checks the points, colours,
 * projection and error messages that readLas returns. A test fills a LasFile, changes header bytes
 * by their position and passes it to the fixture's read, which writes it to disk and loads it into
 * the shared cloud. Expected coordinates follow from the stored whole numbers, a scale of 0.01 and
 * the offsets in the header, with feet turned into metres where the file declares them.
 */
#include <gtest/gtest.h>

#include "formats/terrain/point_cloud.h"
#include "services/files.h"
#include "support/las_file.h"

namespace {

struct Las : testing::Test {
    // The cloud and the error are emptied first because tests call this repeatedly. A limit of 0
    // reads all points. The name matters where its ending decides how the file is treated.
    bool read(LasFile file, uint64_t most = 0, const char* name = "cloud.las") {
        cloud = {};
        error.clear();
        replaceFile(folder + "/" + name, file.text());
        return readLas(folder + "/" + name, most, cloud, &error);
    }
    const std::string folder = std::getenv("KORVANTIS_HOME");
    PointCloud cloud;
    std::string error;
};

// Copies the values as they lie in memory, which is the little-endian order of LAS on a
// little-endian machine only.
std::string shorts(std::initializer_list<uint16_t> values) {
    return std::string(reinterpret_cast<const char*>(values.begin()), values.size() * 2);
}

}  // namespace

TEST_F(Las, PointsTakeScaleAndOffset) {
    LasFile file;
    // Bytes 155 and 163 hold the offsets of x and y. The first point then has x = 500000 + 125 *
    // 0.01 = 500001.25.
    file.put(155, 500000.);
    file.put(163, 5400000.);
    // Intensity, a byte of flags and the classification follow the coordinates. 0xe6 is 11100110
    // in binary, and its low five bits make 6.
    file.point(125, -250, 1000, shorts({777}) + "\x01\xe6");
    file.point(0, 0, 2000);
    ASSERT_TRUE(read(file)) << error;
    EXPECT_EQ(glm::dvec3(500001.25, 5399997.5, 10), cloud.points[0]);
    EXPECT_EQ(777, cloud.intensity[0]);
    EXPECT_EQ(6, cloud.classification[0]) << "the low five bits";
    EXPECT_EQ(glm::dvec3(500000, 5399997.5, 10), cloud.boundsMin);
    EXPECT_EQ(glm::dvec3(500001.25, 5400000, 20), cloud.boundsMax);
    EXPECT_FALSE(cloud.hasColour);
}

TEST_F(Las, ColoursStandWhereTheFormatSays) {
    // Colours begin at byte 20, 28 or 30, depending on the format. The second case has a format
    // with colours but a record that ends before them, so the cloud has to come out without any.
    const struct {
        int format;
        size_t length, at;
        bool colours;
    } cases[] = {{2, 26, 20, true}, {2, 20, 20, false}, {3, 34, 28, true}, {5, 63, 28, true},
                 {7, 36, 30, true}, {10, 67, 30, true}, {6, 30, 0, false}};
    for (const auto& c : cases) {
        LasFile file(c.format, c.length, 4);
        // The coordinates fill the first 12 bytes, so positions in the rest are 12 lower than in
        // the record.
        std::string rest(c.length - 12, '\0');
        rest[4] = '\xe6';  // 16 bytes into the record
        if (c.colours) rest.replace(c.at - 12, 6, shorts({65535, 200, 0}));
        file.point(1, 2, 3, rest);
        ASSERT_TRUE(read(file)) << error;
        EXPECT_EQ(c.colours, cloud.hasColour) << c.format;
        // A channel of 65535 becomes 255, while 200 stays 200 and not the 0 that its high byte
        // would give.
        EXPECT_EQ(c.colours ? (std::vector<uint8_t>{255, 200, 0}) : std::vector<uint8_t>(), cloud.rgb) << c.format;
        // From format 6 on the classification is a whole byte at 16. Older formats have it at byte
        // 15, which is zero here.
        EXPECT_EQ(c.format >= 6 ? 0xe6 : 0, cloud.classification[0]) << c.format;
    }
}

TEST_F(Las, LargeCloudsAreThinnedEvenly) {
    LasFile file;
    for (int i = 0; i < 200'001; ++i) file.point(i, 0, 0);
    // The step is the number of points divided by the limit, rounded up: 200,001 / 80,000 gives 3,
    // which keeps 66,667 points. The total still tells how many the file holds.
    const struct {
        uint64_t most;
        int step;
    } cases[] = {{0, 1}, {200'001, 1}, {200'000, 2}, {80'000, 3}, {1, 200'001}};
    for (const auto& c : cases) {
        ASSERT_TRUE(read(file, c.most)) << error;
        ASSERT_EQ(size_t(200'000 / c.step + 1), cloud.points.size());
        for (size_t i = 0; i < cloud.points.size(); ++i) ASSERT_DOUBLE_EQ(i * c.step * 0.01, cloud.points[i].x);
        EXPECT_EQ(200'001u, cloud.total);
    }
}

TEST_F(Las, TheHeadersCountMayBeLongOrWrong) {
    LasFile file(6, 30, 4);
    for (int i = 0; i < 10; ++i) file.point(i, 0, 0);
    file.announced = true;
    file.put(247, uint64_t(7));
    EXPECT_TRUE(read(file));
    EXPECT_EQ(7u, cloud.points.size());
    // A count far beyond the file is cut to the records that are really there.
    file.put(247, uint64_t(1) << 63);
    EXPECT_TRUE(read(file));
    EXPECT_EQ(10u, cloud.points.size());
    file.points.pop_back();
    EXPECT_TRUE(read(file));
    EXPECT_EQ(9u, cloud.points.size()) << "half a record";
}

TEST_F(Las, TheLastProjectionRecordNamesTheSystem) {
    LasFile file;
    file.point(1, 2, 3);
    // After four leading numbers each key takes four: its id, two for where the value is, and the
    // value. 32767 means user-defined, so the geographic system 4326 is used instead.
    file.projection(34735, shorts({1, 1, 0, 2, 2048, 0, 1, 4326, 3072, 0, 1, 32767}));
    EXPECT_TRUE(read(file));
    EXPECT_EQ(4326, cloud.epsg);
    // Key 1024 now says that the coordinates are projected. Calling them degrees of 4326 would be
    // wrong, so no system is named.
    file.projection(34735, shorts({1, 1, 0, 3, 1024, 0, 1, 1, 2048, 0, 1, 4326, 3072, 0, 1, 32767}));
    EXPECT_TRUE(read(file));
    EXPECT_EQ(0, cloud.epsg) << "metres in a grid of the file's own";
    file.projection(34735, shorts({1, 1, 0, 1, 3072, 0, 1, 32632}));
    file.projection(2112, R"(PROJCS["x",AUTHORITY["EPSG","25832"]])");
    // This record names no system and must not wipe out the one before it.
    file.projection(2112, "nothing");
    EXPECT_TRUE(read(file));
    EXPECT_EQ(25832, cloud.epsg);
    EXPECT_EQ(1u, cloud.points.size());
}

TEST_F(Las, HeightsInFeetBecomeMetres) {
    const std::string feet = shorts({1, 1, 0, 2, 3072, 0, 1, 32617, 4099, 0, 1, 9003});
    const std::string text = R"(COMPD_CS["x",PROJCS["UTM zone 17N",UNIT["metre",1]],VERT_CS["h",UNIT["foot",0.3048]]])";
    for (const auto& [id, record] : {std::pair<uint16_t, std::string>{34735, feet}, {2112, text}}) {
        LasFile file;
        // The offset is in feet too: 50 + 5000 * 0.01 is 100 feet, or 30.48 m, while x stays in
        // metres. The survey foot of unit 9003 differs by 0.00006 m at this height, within the
        // tolerance.
        file.put(171, 50.);
        file.point(100, 200, 5000);
        file.projection(id, record);
        ASSERT_TRUE(read(file));
        EXPECT_EQ(32617, cloud.epsg);
        EXPECT_EQ(1, cloud.points[0].x);
        EXPECT_NEAR(30.48, cloud.points[0].z, 1e-4);
        EXPECT_NEAR(30.48, cloud.boundsMax.z, 1e-4);
    }
}

TEST_F(Las, OtherFilesAreRefusedWithAReason) {
    // Starts from a file that can be read and spoils one thing, so the error can only come from
    // that.
    const auto with = [](auto change) {
        LasFile file;
        file.point(1, 2, 3);
        change(file);
        return file;
    };
    const struct {
        LasFile file;
        const char *name, *error;
    } cases[] = {
        {with([](LasFile& f) { f.header[0] = 'x'; }), "a.las", "not a LAS file"},
        {with([](LasFile& f) { f.header[0] = 'x'; }), "a.LAZ",
         "LAZ (compressed) is not supported: decompress it to .las (laszip -i in.laz -o out.las)"},
        {with([](LasFile& f) { f.header[104] = char(0x81); }), "a.las",
         "LAZ (compressed) is not supported: decompress it to .las"},
        {with([](LasFile& f) { f.header[104] = 11; }), "a.las", "unsupported LAS point format 11"},
        {with([](LasFile& f) { f.put(105, uint16_t(19)); }), "a.las", "unsupported LAS point format 1"},
        {with([](LasFile& f) { f.points.clear(); }), "a.las", "the LAS file has no points"},
        {with([](LasFile& f) { f.put(139, 1e300); }), "a.las", "the LAS file has no points"},
    };
    for (const auto& c : cases) {
        EXPECT_FALSE(read(c.file, 0, c.name));
        EXPECT_EQ(c.error, error);
    }
    // A folder, a missing file and a device that never ends. The last can be opened, but reading
    // it to its end would never finish.
    for (const std::string& path : {folder, folder + "/none.las", std::string("/dev/zero")}) {
        EXPECT_FALSE(readLas(path, 0, cloud, &error));
        EXPECT_EQ("cannot read " + path, error);
    }
}

// Coordinates in feet, as many surveys have them, with heights that are in feet as well unless the file says otherwise.
TEST_F(Las, PlacesInFeetBecomeMetres) {
    // The degree belongs to the geographic system inside. The unit for the coordinates is the foot
    // that follows it.
    const std::string plane = R"(PROJCS["x",GEOGCS["y",UNIT["degree",0.0174]],UNIT["foot",0.3048],AXIS["X",EAST]])";
    const struct {
        uint16_t id;
        std::string record;
        double height;
    } cases[] = {
        {34735, shorts({1, 1, 0, 2, 3072, 0, 1, 2263, 3076, 0, 1, 9002}), 30.48},
        {34735, shorts({1, 1, 0, 3, 3072, 0, 1, 2263, 3076, 0, 1, 9002, 4099, 0, 1, 9001}), 100},
        {2112, plane, 30.48},
        {2112, "COMPD_CS[\"x\"," + plane + R"(,VERT_CS["h",UNIT["metre",1]]])", 100},
    };
    for (const auto& c : cases) {
        LasFile file;
        file.put(155, 1000.);
        file.point(0, 200'000, 10'000);
        file.projection(c.id, c.record);
        ASSERT_TRUE(read(file));
        EXPECT_NEAR(304.8, cloud.points[0].x, 1e-4) << c.record;
        EXPECT_NEAR(609.6, cloud.points[0].y, 1e-4) << c.record;
        EXPECT_NEAR(c.height, cloud.points[0].z, 1e-4) << c.record;
    }
}
