#include "formats/terrain/tiff.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <cmath>

#include "formats/terrain/shrink.h"
#include "support/tiff_file.h"

namespace {

constexpr auto kShort = TiffFile::kShort;
constexpr auto kDouble = TiffFile::kDouble;

Raster read(const TiffFile& file, bool heights) {
    Raster raster;
    std::string error;
    EXPECT_TRUE(readTiff(file.bytes(), heights, raster, &error)) << error;
    return raster;
}

// 10 x 10 floating-point heights with 2 m pixels in UTM.
TiffFile groundModel(double sample = 0.5) {
    TiffFile file(10, 10, 32);
    file.blocks = {file.samples<float>(std::vector<double>(100, sample))};
    file.set(339, {3}, kShort).set(33550, {2, 2, 0}, kDouble).set(33922, {0, 0, 0, 500000, 5400000, 0}, kDouble);
    return file.set(34735, {1, 1, 0, 1, 3072, 0, 1, 32633}, kShort);
}

std::string deflated(const std::string& text) {
    std::string out(compressBound(text.size()), '\0');
    uLongf size = out.size();
    compress(reinterpret_cast<Bytef*>(out.data()), &size, reinterpret_cast<const Bytef*>(text.data()), text.size());
    return out.substr(0, size);
}

// As the TIFF specification describes it: codes grow one entry early, and the table starts anew before it is full.
std::string lzw(const std::string& text, bool end = true) {
    std::string out, known;
    uint32_t buffer = 0;
    int bits = 0, width = 9;
    std::map<std::string, int> table;
    const auto put = [&](int code) {
        buffer = buffer << width | code;
        for (bits += width; bits >= 8; bits -= 8) out += char(buffer >> (bits - 8));
    };
    const auto restart = [&] {
        put(256);
        table.clear();
        width = 9;
    };
    const auto codeOf = [&](const std::string& s) { return s.size() == 1 ? int(uint8_t(s[0])) : table.at(s); };
    restart();
    for (const char c : text) {
        const std::string longer = known + c;
        if (longer.size() == 1 || table.count(longer)) {
            known = longer;
            continue;
        }
        put(codeOf(known));
        table.emplace(longer, int(258 + table.size()));
        const int next = int(258 + table.size());
        if (next == 4094)
            restart();
        else if (next + 1 > 1 << width)
            ++width;
        known = c;
    }
    put(codeOf(known));
    if (end) put(257);
    return out + char(buffer << (8 - bits));
}

std::string pattern(int size) {
    std::string out;
    for (int i = 0; i < size; ++i) out += char(i % 7 ? (i * i / 50) ^ (i >> 9) : 3);
    return out;
}

}  // namespace

TEST(Tiff, GeoreferenceMeansThePixelsOuterCorner) {
    Raster raster = read(groundModel(), true);
    EXPECT_TRUE(raster.elevation && raster.georeferenced);
    EXPECT_EQ(32633, raster.epsg);
    EXPECT_EQ((std::vector<double>{500000, 2, 0, 5400000, 0, -2}), std::vector<double>(raster.transform, raster.transform + 6));

    raster = read(groundModel().set(34735, {1, 1, 0, 2, 1025, 0, 1, 2, 3072, 0, 1, 32633}, kShort), true);
    EXPECT_EQ(499999, raster.transform[0]);
    EXPECT_EQ(5400001, raster.transform[3]);

    std::vector<double> matrix = {1, 2, 0, 3, 4, 5, 0, 6, 0, 0, 0, 0, 0, 0, 0, 1};
    raster = read(groundModel().set(34264, matrix, kDouble), true);
    EXPECT_EQ((std::vector<double>{3, 1, 2, 6, 4, 5}), std::vector<double>(raster.transform, raster.transform + 6));
}

TEST(Tiff, GeoKeysNameTheCoordinateSystem) {
    const struct {
        std::vector<double> keys;
        int epsg;
    } cases[] = {
        {{1, 1, 0, 3, 1024, 0, 1, 2, 2048, 0, 1, 4326, 3072, 0, 1, 32767}, 4326},
        {{1, 1, 0, 2, 2048, 0, 1, 4326, 3072, 0, 1, 32767}, 0},
        {{1, 1, 0, 2, 3072, 0, 1, 32632, 3072, 0, 1, 32633}, 32633},
        {{1, 1, 0, 1, 3072, 34736, 1, 5}, 0},
        {{1, 1, 0, 900, 3072, 0, 1, 32632}, 32632},
        {{1, 1, 0}, 0},
    };
    for (const auto& c : cases) EXPECT_EQ(c.epsg, read(groundModel().set(34735, c.keys, kShort), true).epsg) << c.keys.size();
}

// Control points alone bend a picture into its place, and damaged numbers lead nowhere.
TEST(Tiff, WithoutASoundSizeOfItsPixelsItHasNoPlace) {
    const double nan = std::nan("");
    for (const std::vector<double>& size : {std::vector<double>{}, {nan, nan, 0}, {0, 0, 0}}) {
        const Raster raster = read(groundModel().set(33550, size, kDouble), true);
        EXPECT_FALSE(raster.georeferenced);
        EXPECT_EQ(1, raster.transform[1]);
    }
    EXPECT_FALSE(read(groundModel().set(34264, std::vector<double>(16, nan), kDouble), true).georeferenced);
}

TEST(Tiff, HeightsInFeetBecomeMetres) {
    const struct {
        double unit;
        float height;
    } cases[] = {{9001, 100}, {9002, 30.48f}, {9003, 30.480061f}};
    for (const auto& c : cases) {
        const std::vector<double> keys = {1, 1, 0, 2, 3072, 0, 1, 32633, 4099, 0, 1, c.unit};
        EXPECT_FLOAT_EQ(c.height, read(groundModel(100).set(34735, keys, kShort), true).heights[0]) << c.unit;
    }
}

TEST(Tiff, HeightsKnowWhereThereIsNoData) {
    const struct {
        double sample;
        const char* noData;
        bool known;
    } cases[] = {
        {0.5, "", true},       {-100000, "", true},
        {-200000, "", false},  {-9999, "-9999", false},
        {-9999, "", true},     {1e20, "1e+20", false},
        {3.4e38, "", false},   {NAN, "nan", false},
        {INFINITY, "", false}, {-32767.1, " -32767.1", false},
    };
    for (const auto& c : cases) {
        const float height = read(groundModel(c.sample).setText(42113, c.noData), true).heights[37];
        EXPECT_TRUE(c.known ? height == float(c.sample) : std::isnan(height)) << c.sample << " became " << height;
    }
}

TEST(Tiff, EveryKindOfSampleBecomesAColour) {
    std::vector<double> map(768, 0);
    map[2] = map[256 + 2] = 65535;
    map[512 + 2] = 257;
    const TiffFile f(1, 1, 8);
    const struct {
        int bits, samples;
        std::string pixel;
        std::map<int, TiffFile::Field> fields;
        std::vector<uint8_t> colour;
    } cases[] = {
        {8, 1, "\x05", {}, {5, 5, 5, 255}},
        {8, 1, "\x05", {{262, {kShort, {0}, {}}}}, {250, 250, 250, 255}},
        {8, 2, "\x05\x09", {}, {5, 5, 5, 9}},
        {8, 3, "\x01\x02\x03", {}, {1, 2, 3, 255}},
        {8, 4, "\x01\x02\x03\x04", {}, {1, 2, 3, 4}},
        {8, 4, "\x01\x02\x03\x04", {{338, {kShort, {0}, {}}}}, {1, 2, 3, 255}},  // near infrared
        {8, 1, "\x02", {{262, {kShort, {3}, {}}}, {320, {kShort, map, {}}}}, {255, 255, 1, 255}},
        {16, 1, f.samples<uint16_t>({257}), {}, {1, 1, 1, 255}},
        {16, 1, f.samples<int16_t>({-5}), {{339, {kShort, {2}, {}}}}, {0, 0, 0, 255}},
        {32, 1, f.samples<float>({0.5}), {{339, {kShort, {3}, {}}}}, {127, 127, 127, 255}},
        {64, 1, f.samples<double>({7}), {{339, {kShort, {3}, {}}}}, {255, 255, 255, 255}},
    };
    for (const auto& c : cases) {
        TiffFile file(1, 1, c.bits, c.samples);
        file.blocks = {c.pixel};
        for (const auto& [tag, field] : c.fields) file.fields[tag] = field;
        EXPECT_EQ(c.colour, read(file, false).rgba) << c.bits << " bits, " << c.samples << " samples";
    }
}

TEST(Tiff, PackedDataComesBackWhole) {
    const std::string pixels = pattern(200 * 150);
    std::string runs;  // of at most 100 bytes, each followed by nothing
    for (size_t i = 0; i < pixels.size(); i += 100) runs += char(99) + pixels.substr(i, 100) + char(-128);
    const struct {
        int compression;
        std::string data;
    } cases[] = {{1, pixels},   {5, lzw(pixels)},      {5, lzw(pixels, false)},
                 {32773, runs}, {8, deflated(pixels)}, {32946, deflated(pixels)}};
    for (const auto& c : cases) {
        TiffFile file(200, 150, 8);
        file.set(259, {double(c.compression)}, kShort).blocks = {c.data};
        const std::vector<float> heights = read(file, true).heights;
        for (size_t i = 0; i < pixels.size(); ++i) ASSERT_EQ(uint8_t(pixels[i]), heights[i]) << c.compression << " at " << i;
    }
    TiffFile repeated(5, 1, 8);
    repeated.set(259, {32773}, kShort).blocks = {std::string("\xfd\x07", 2)};
    EXPECT_EQ((std::vector<float>{7, 7, 7, 7, 0}), read(repeated, true).heights);
}

TEST(Tiff, PredictorsAreUndoneInBothByteOrders) {
    for (const bool big : {false, true}) {
        TiffFile file(3, 2, 16);
        file.bigEndian = big;
        file.set(317, {2}, kShort).blocks = {file.samples<uint16_t>({1000, 1, 65535, 5, 0, 300})};
        EXPECT_EQ((std::vector<float>{1000, 1001, 1000, 5, 5, 305}), read(file, true).heights) << big;

        // 1 and 2 as floats are 3f800000 and 40000000: plane by plane, each byte less the one before it.
        TiffFile floats(2, 1, 32);
        floats.bigEndian = big;
        floats.set(317, {3}, kShort).set(339, {3}, kShort).blocks = {std::string("\x3f\x01\x40\x80\x00\x00\x00\x00", 8)};
        EXPECT_EQ((std::vector<float>{1, 2}), read(floats, true).heights) << big;
    }
}

TEST(Tiff, StripsAndTilesFindTheirPlace) {
    TiffFile tiles(3, 3, 8);
    tiles.tiles(2, 2).blocks = {"\x01\x02\x04\x05", "\x03\x63\x06\x63", "\x07\x08\x63\x63", "\x09\x63\x63\x63"};
    const std::vector<float> all = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    EXPECT_EQ(all, read(tiles, true).heights);

    TiffFile strips(3, 3, 8);
    strips.set(278, {2}).blocks = {"\x01\x02\x03\x04\x05\x06", "\x07\x08\x09"};
    EXPECT_EQ(all, read(strips, true).heights);
    strips.set(279, {});  // no lengths: up to the end of the file
    EXPECT_EQ(all, read(strips, true).heights);

    TiffFile one(3, 3, 8);
    one.set(278, {4294967295.}).blocks = {"\x01\x02\x03\x04\x05\x06\x07\x08\x09"};
    EXPECT_EQ(all, read(one, true).heights);

    tiles.blocks.pop_back();
    EXPECT_TRUE(std::isnan(read(tiles, true).heights[8]));
    EXPECT_EQ(255, read(tiles, false).rgba[8 * 4]);
    tiles.blocks.push_back("");
    EXPECT_TRUE(std::isnan(read(tiles, true).heights[8]));
}

TEST(Tiff, LargeImagesCanBeShrunkWhileTheyAreRead) {
    const struct {
        int width, height, tile, mostSide;
    } cases[] = {{90, 3000, 0, 1000}, {100, 90, 16, 30}, {100, 90, 16, 100}, {3000, 2, 0, 100}, {70, 2500, 32, 357}};
    for (const auto& c : cases) {
        TiffFile file(c.width, c.height, 8);
        const auto at = [](int x, int y) { return char(x / 3 + y / 5); };
        const int columns = c.tile ? c.tile : c.width, rows = c.tile ? c.tile : 7;
        c.tile ? file.tiles(c.tile, c.tile) : file.set(278, {7});
        for (int top = 0; top < c.height; top += rows)
            for (int left = 0; left < c.width; left += columns) {
                std::string& block = file.blocks.emplace_back();
                for (int i = 0; i < rows * columns; ++i) block += at(left + i % columns, top + i / columns);
            }
        const std::vector<uint8_t> bytes = file.bytes(), whole = read(file, false).rgba;
        const auto source = [&](uint64_t from, void* to, size_t count) {
            return std::copy_n(&bytes[from], count, (uint8_t*)to), true;
        };
        Raster raster;
        ASSERT_TRUE(readTiff({bytes.size(), source}, false, c.mostSide, raster));
        const int factor = (std::max(c.width, c.height) + c.mostSide - 1) / c.mostSide;
        EXPECT_EQ(factor, raster.shrink);
        EXPECT_EQ(c.width, raster.width) << "still the file's";
        std::vector<uint8_t> wanted(size_t(std::max(1, c.width / factor)) * std::max(1, c.height / factor) * 4);
        shrinkPixels(c.width, c.height, factor, pixelsOf(whole.data(), c.width), wanted.data());
        EXPECT_EQ(wanted, raster.rgba) << c.width << " x " << c.height;
    }
}

TEST(Tiff, OtherFilesAreRefusedWithAReason) {
    const auto changed = [](int tag, double value) {
        TiffFile file(4, 4, 8, 3);
        file.blocks = {std::string(48, '\1')};
        return file.set(tag, {value}).bytes();
    };
    const auto cut = [](std::vector<uint8_t> bytes, size_t size) {
        bytes.resize(size);
        return bytes;
    };
    std::vector<uint8_t> big = changed(256, 4);
    big[2] = 43;
    const struct {
        std::vector<uint8_t> bytes;
        const char* error;
    } cases[] = {
        {{}, "not a TIFF file"},
        {std::vector<uint8_t>(50, 'I'), "not a TIFF file"},
        {big, "BigTIFF is not supported: save it as a classic GeoTIFF (gdal_translate -co BIGTIFF=NO)"},
        {cut(changed(256, 4), 20), "damaged TIFF (no image directory)"},
        {changed(256, 0), "TIFF without a size"},
        {changed(257, 4294967295.), "TIFF without a size"},
        {changed(256, 200'000'000), "image too large (over 400 megapixels)"},
        {changed(284, 2), "planar TIFF layout is not supported (use -co INTERLEAVE=PIXEL)"},
        {changed(258, 1), "unsupported sample size (1 bits)"},
        {changed(259, 7), "JPEG-compressed TIFF is not supported: use -co COMPRESS=DEFLATE or LZW"},
        {changed(259, 50000), "unsupported TIFF compression (50000)"},
        {changed(278, 0), "damaged TIFF (no image data)"},
        {changed(277, 0), "damaged TIFF (no image data)"},
        {changed(277, 2e9), "TIFF with blocks of an odd size (use -co TILED=YES)"},
        {changed(273, 4000), "damaged TIFF (data past the end)"},
        {changed(279, 4000), "damaged TIFF (data past the end)"},
        {changed(259, 8), "damaged Deflate data"},
    };
    for (const auto& c : cases) {
        Raster raster;
        std::string error;
        EXPECT_FALSE(readTiff(c.bytes, false, raster, &error)) << c.error;
        EXPECT_EQ(c.error, error);
    }
    TiffFile damaged(40, 4, 8);
    damaged.set(259, {5}, kShort).blocks = {std::string(48, '\xf0')};
    Raster raster;
    std::string error;
    EXPECT_FALSE(readTiff(damaged.bytes(), false, raster, &error));
    EXPECT_EQ("damaged LZW data", error);
}
