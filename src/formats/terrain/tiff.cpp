/*
 * Turns a TIFF into colours or heights and reads its place from the GeoTIFF tags. `readTiff`
 * parses the directory and layout, allocates and prefills the raster, and `readPixels` then picks
 * the sample type once for all the code below it. `readBlock` unpacks the blocks, in parallel
 * unless they are large, and `PixelWriter` copies each to its place; blocks cover separate pixels,
 * so these writes need no lock. An image to be shrunk passes through a temporary raster of some
 * full-size rows. The georeference comes last, since its vertical unit scales heights already
 * read.
 */
#include "formats/terrain/tiff.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <mutex>
#include <new>
#include <numeric>
#include <type_traits>

#include "formats/terrain/geo_keys.h"
#include "formats/terrain/shrink.h"
#include "formats/terrain/tiff_blocks.h"
#include "geometry/parallel.h"
#include "services/files.h"

namespace {

constexpr double kLowest = -100'000, kHighest = 1'000'000;  // m; values beyond stand for "no data"
constexpr int64_t kLargeBlock = 64 << 20;                   // bytes; several of these at once would fill the memory
constexpr int64_t kRowsAtOnce = 1024;                       // of an image that is shrunk while it is read

using Palette = std::vector<std::array<uint8_t, 3>>;

// The colour map holds all reds, then all greens, then all blues: with 8 bits, entry 5 is made of
// the numbers 5, 261 and 517. They have 16 bits, and dividing by 257 takes 65535 to exactly 255.
// `palette` is set only if the map exists, so the entry can be used unchecked.
Palette readPalette(const Tiff& tiff, const TiffLayout& l) {
    if (!l.palette || l.bits > 16) return {};
    const Tiff::Entry& map = *tiff.find(kColorMap);
    Palette palette(size_t(1) << l.bits);
    for (size_t i = 0; i < palette.size(); ++i)
        for (size_t c = 0; c < 3; ++c) palette[i][c] = uint8_t(tiff.num(map, uint32_t(c * palette.size() + i)) / 257);
    return palette;
}

// Scales a sample to 0 to 255. Single bytes pass unchanged, floats count from 0 to 1, and wider
// integers are measured against the largest unsigned number of their size: 32768 in 16 bits gives
// 127. Values below black or above white are cut off.
template <class T>
uint8_t channel(T value) {
    if constexpr (sizeof(T) == 1) return uint8_t(value);
    double white = 1;
    if constexpr (std::is_integral_v<T>) white = double(std::numeric_limits<std::make_unsigned_t<T>>::max());
    const double level = value / white * 255;
    return level > 0 ? uint8_t(std::min(level, 255.)) : 0;  // 0 for NaN, too
}

// Copied, since C++ does not allow reading the bytes through a pointer to another type.
template <class T>
T sampleAt(const uint8_t* at) {
    T value;
    std::memcpy(&value, at, sizeof(T));
    return value;
}

// Turns blocks into pixels of the raster; T is the type of the samples.
template <class T>
struct PixelWriter {
    const TiffLayout& layout;
    const Palette& palette;
    double noData;  // NaN = none
    Raster& out;
    int64_t top = 0;  // row of the image that `out` begins with

    // Uses the first sample of each pixel and steps over the others. A NaN sample fails the range
    // test and stays NaN. If `noData` is NaN, the inequality holds for every value and so excludes
    // none.
    void heights(const uint8_t* from, float* to, int64_t count) const {
        for (int64_t i = 0; i < count; ++i, from += layout.pixelBytes()) {
            const double value = double(sampleAt<T>(from));
            // Compared as floats: the text of the no-data value is often rounded.
            const bool known = value >= kLowest && value <= kHighest && float(value) != float(noData);
            to[i] = known ? float(value) : NAN;
        }
    }

    void colours(const uint8_t* from, uint8_t* to, int64_t count) const {
        const int samples = layout.samples;
        for (int64_t i = 0; i < count; ++i, from += layout.pixelBytes(), to += 4) {
            const T first = sampleAt<T>(from);
            if (!palette.empty()) {
                // The size is a power of two, so the mask keeps the index inside the palette, even
                // for signed samples: -1 in 8 bits becomes 255. The fourth byte keeps the 255 that
                // the raster was filled with.
                std::copy_n(palette[size_t(first) & (palette.size() - 1)].begin(), 3, to);
                continue;
            }
            const auto sample = [&](int index) { return channel(sampleAt<T>(from + index * sizeof(T))); };
            if (samples < 3) {
                const uint8_t grey = channel(first);
                std::fill_n(to, 3, layout.photometric == kWhiteIsZero ? uint8_t(~grey) : grey);
            } else {
                for (int c = 0; c < 3; ++c) to[c] = sample(c);
            }
            // `alpha` is set only with two samples or with four and more, so the index exists.
            // Without it the pixel stays opaque from the prefill.
            if (layout.alpha) to[3] = sample(samples == 2 ? 1 : 3);
        }
    }

    // Blocks are numbered along each row of blocks, from the top. In an image 1000 wide with tiles
    // of 256, four go across, so block 7 starts at column 768 and row 256. Tiles at the edge are
    // stored in full size; only 232 columns of this one belong to the image.
    void operator()(int64_t index, const std::vector<uint8_t>& block) const {
        const int64_t left = index % layout.across * layout.blockWidth, first = index / layout.across * layout.blockHeight;
        const int64_t columns = std::min(layout.blockWidth, layout.width - left);
        const int64_t rows = std::min(layout.blockHeight, layout.height - first);
        for (int64_t row = 0; row < rows; ++row) {
            const uint8_t* from = &block[size_t(row * layout.blockWidth * layout.pixelBytes())];
            const size_t to = size_t((first - top + row) * layout.width + left);
            // Only one of the two vectors is ever allocated, so an empty `heights` means that
            // colours are wanted.
            if (out.heights.empty())
                colours(from, &out.rgba[to * 4], columns);
            else
                heights(from, &out.heights[to], columns);
        }
    }
};

// The blocks from `begin` up to `end`, on all cores.
template <class T>
std::string readBlocks(const Tiff& tiff, const PixelWriter<T>& write, int64_t begin, int64_t end) {
    std::mutex lock;
    std::atomic<bool> failed = false;
    std::string problem;
    const auto one = [&](size_t i) {
        if (failed) return;
        std::string trouble;
        try {
            std::vector<uint8_t> block;
            trouble = readBlock(tiff, write.layout, begin + int64_t(i), block);
            // An empty block without trouble has no data in the file: its pixels keep the prefill,
            // NaN for heights and opaque white for colours.
            if (trouble.empty() && !block.empty()) return write(begin + int64_t(i), block);
        } catch (const std::bad_alloc&) {
            // Handled as any other trouble, so that the remaining blocks are skipped and the
            // caller gets a sentence.
            trouble = "not enough memory for this image";
        }
        if (trouble.empty()) return;
        // Several blocks may fail at the same time. The flag is read outside the lock and is
        // therefore atomic.
        const std::lock_guard guard(lock);
        problem = trouble;
        failed = true;
    };
    const size_t count = size_t(std::max<int64_t>(0, end - begin));
    // Each thread holds a whole unpacked block: sixteen of 100 MB would take 1.6 GB, so large ones
    // go one after another.
    if (write.layout.blockBytes() > kLargeBlock)
        for (size_t i = 0; i < count; ++i) one(i);
    else
        inParallel(count, one);
    return problem;
}

// A large image never stands in memory as a whole: some rows are read and shrunk at a time, as many as end with a row of blocks
// and with a row of the result.
template <class T>
std::string readShrunk(const Tiff& tiff, const TiffLayout& l, const Palette& palette, Raster& out) {
    // Blocks of 256 rows and a shrink of 3 give a step of 768 rows, so no block is unpacked twice
    // and no square is split between two rounds. Strips of one row give a step of 3, and 341 steps
    // make 1023 rows at once.
    const int64_t step = std::lcm(l.blockHeight, int64_t(out.shrink));
    const int64_t rowsAtOnce = step * std::max<int64_t>(1, kRowsAtOnce / step);
    Raster part;
    for (int64_t top = 0; top < l.height; top += rowsAtOnce) {
        const int64_t rows = std::min(rowsAtOnce, l.height - top);
        // Such a rest has no row in the result, yet `shrinkPixels` would write one, past the end
        // of `out`. With 1537 rows and a shrink of 3, the two rounds of 768 fill all 512 rows and
        // the last row is dropped. An image lower than one square still gets its single row, hence
        // the test of `top`.
        if (top && rows < out.shrink) break;
        part.rgba.assign(size_t(rows * l.width * 4), 255);
        const int64_t begin = top / l.blockHeight * l.across;
        // Rounded up, as the last strip or row of tiles may be cut by the edge of the image. The
        // call below also stops at `l.blocks`, since the file may list fewer blocks than the image
        // needs.
        const int64_t end = (top + rows + l.blockHeight - 1) / l.blockHeight * l.across;
        const std::string problem = readBlocks(tiff, PixelWriter<T>{l, palette, NAN, part, top}, begin, std::min(end, l.blocks));
        if (!problem.empty()) return problem;
        uint8_t* to = &out.rgba[size_t(top / out.shrink) * shrunk(l.width, out.shrink) * 4];
        shrinkPixels(l.width, int(rows), out.shrink, pixelsOf(part.rgba.data(), l.width), to);
    }
    return "";
}

template <class T>
std::string readSamples(const Tiff& tiff, const TiffLayout& l, double noData, Raster& out) {
    const Palette palette = readPalette(tiff, l);
    // Only colours are shrunk, so the no-data value is not needed on this path.
    if (out.shrink > 1) return readShrunk<T>(tiff, l, palette, out);
    return readBlocks(tiff, PixelWriter<T>{l, palette, noData, out}, 0, l.blocks);
}

// `readLayout` lets only 8, 16, 32 and 64 bits through, so the default case means 64. Formats that
// are neither signed nor float are read as unsigned.
std::string readPixels(const Tiff& tiff, const TiffLayout& l, double noData, Raster& out) {
    switch (l.bits) {
        case 8:
            return l.format == kSignedSamples ? readSamples<int8_t>(tiff, l, noData, out)
                                              : readSamples<uint8_t>(tiff, l, noData, out);
        case 16:
            return l.format == kSignedSamples ? readSamples<int16_t>(tiff, l, noData, out)
                                              : readSamples<uint16_t>(tiff, l, noData, out);
        case 32:
            if (l.format == kFloatSamples) return readSamples<float>(tiff, l, noData, out);
            return l.format == kSignedSamples ? readSamples<int32_t>(tiff, l, noData, out)
                                              : readSamples<uint32_t>(tiff, l, noData, out);
        default:
            if (l.format == kFloatSamples) return readSamples<double>(tiff, l, noData, out);
            return l.format == kSignedSamples ? readSamples<int64_t>(tiff, l, noData, out)
                                              : readSamples<uint64_t>(tiff, l, noData, out);
    }
}

double readNoData(const Tiff& tiff) {
    constexpr int kAscii = 2;
    constexpr uint32_t kLongest = 64;
    const Tiff::Entry* entry = tiff.find(kNoData);
    if (!entry || entry->type != kAscii) return NAN;
    std::string text;
    for (uint32_t i = 0; i < std::min(entry->count, kLongest); ++i) text += tiff.read<char>(entry->at + i);
    // `from_chars` accepts neither leading spaces nor a plus sign. Text with nothing else becomes
    // empty, fails to parse and gives NaN; whatever follows the number is ignored.
    text.erase(0, text.find_first_not_of(" +"));
    double value = 0;
    const auto [_, code] = std::from_chars(text.data(), text.data() + text.size(), value);
    return code == std::errc() ? value : NAN;
}

int keyOf(const Tiff& tiff, const Tiff::Entry& directory, int id) {
    // No writer stores other than small positive numbers, and a cast of others may overflow.
    const auto value = [&](size_t i) { return std::clamp(tiff.num(directory, uint32_t(i)), 0., 65535.); };
    return geoKey(value, directory.count, id);
}

int epsgFromGeoKeys(const Tiff& tiff, const Tiff::Entry& directory) {
    const auto code = [&](int id) {
        const int value = keyOf(tiff, directory, id);
        return value == kUserDefinedSystem ? 0 : value;
    };
    if (const int projected = code(kProjectedTypeKey)) return projected;
    // A file with projected coordinates may also name the geographic system beneath them. That
    // code would be wrong for the coordinates, so it counts only if the model itself is
    // geographic.
    return keyOf(tiff, directory, kModelTypeKey) == kGeographicModel ? code(kGeographicTypeKey) : 0;
}

// Pixel (0, 0) and its neighbours have to lie at different places.
bool placesPixels(const double (&t)[6]) {
    // If the two products are equal, columns and rows run along the same line or do not advance at
    // all. Steps of 0.5 and -0.5 give -0.25 against 0 and pass.
    return std::all_of(t, t + 6, [](double value) { return std::isfinite(value); }) && t[1] * t[5] != t[2] * t[4];
}

// Control points without a size of the pixels say too little: such a picture is bent into its place.
bool readTransform(const Tiff& tiff, double (&t)[6]) {
    // The count is checked here so that the indices used below exist.
    const auto has = [&](TiffTag tag, uint32_t count) {
        const Tiff::Entry* entry = tiff.find(tag);
        return entry && entry->count >= count ? entry : nullptr;
    };
    const Tiff::Entry *matrix = has(kModelTransformation, 16), *tie = has(kModelTiepoint, 6), *size = has(kModelPixelScale, 2);
    if (matrix) {
        // Places in a 4 x 4 matrix stored row by row: the constant, column and row terms of x,
        // then those of y. The terms for z are not used.
        constexpr int kPlaces[] = {3, 0, 1, 7, 4, 5};
        for (int i = 0; i < 6; ++i) t[i] = tiff.num(*matrix, kPlaces[i]);
    } else if (tie && size) {
        const double sx = tiff.num(*size, 0), sy = tiff.num(*size, 1);
        // Steps back from the tie point to pixel (0, 0). If pixel (10, 20) lies at (1000, 2000)
        // and pixels measure 0.5, the origin is (995, 2010). The row step is negative because rows
        // run down while y grows upwards.
        const double placed[] = {tiff.num(*tie, 3) - tiff.num(*tie, 0) * sx, sx, 0,
                                 tiff.num(*tie, 4) + tiff.num(*tie, 1) * sy, 0,  -sy};
        std::copy_n(placed, 6, t);
    } else {
        return false;
    }
    return placesPixels(t);
}

void readGeoreference(const Tiff& tiff, Raster& out) {
    // Kept apart from `out.transform`, which retains its default if the tags give no usable place.
    double t[6];
    out.georeferenced = readTransform(tiff, t);

    constexpr int kPixelIsPoint = 2;
    const Tiff::Entry* keys = tiff.find(kGeoKeyDirectory);
    if (keys) {
        out.epsg = epsgFromGeoKeys(tiff, *keys);
        // Only noted here; `readRaster` applies it to the transform. Heights are converted right
        // below.
        out.unit = lengthUnit(keyOf(tiff, *keys, kPlaneUnitKey));
        const double unit = lengthUnit(keyOf(tiff, *keys, kHeightUnitKey));
        // A unit of 0 is passed over too, as it would flatten all heights. NaN stays NaN, and for
        // colours the loop has nothing to do.
        if (unit && unit != 1)
            for (float& height : out.heights) height = float(height * unit);
    }
    // System and unit are set by now, since a world file may still supply the place they belong
    // to.
    if (!out.georeferenced) return;
    if (keys && keyOf(tiff, *keys, kRasterTypeKey) == kPixelIsPoint) {
        // Here the transform refers to the centre of a pixel, while `Raster` counts from its outer
        // corner. With steps of 10 and -10, (500005, 3999995) becomes (500000, 4000000).
        t[0] -= (t[1] + t[2]) / 2;
        t[3] -= (t[4] + t[5]) / 2;
    }
    std::copy_n(t, 6, out.transform);
}

}  // namespace

bool readTiff(const ByteSource& file, bool heights, int mostSide, Raster& out, std::string* error) {
    Tiff tiff{file, ByteOrder::Little, {}};
    TiffLayout layout;
    std::string problem = readDirectory(tiff);
    if (problem.empty()) problem = readLayout(tiff, layout);
    if (problem.empty()) {
        out = {};
        out.width = layout.width;
        out.height = layout.height;
        // A single sample of 8 bits is taken for a grey picture.
        out.elevation = layout.samples == 1 && !layout.palette && (layout.bits >= 16 || layout.format == kFloatSamples);
        if (heights) {
            // The prefill shows wherever the file has no data for a block.
            out.heights.assign(size_t(layout.width) * layout.height, NAN);
        } else {
            out.shrink = shrinkFactor(layout.width, layout.height, mostSide);
            out.rgba.assign(size_t(shrunk(layout.width, out.shrink)) * shrunk(layout.height, out.shrink) * 4, 255);
        }
        problem = readPixels(tiff, layout, readNoData(tiff), out);
    }
    if (problem.empty()) {
        readGeoreference(tiff, out);
        return true;
    }
    return fail(error, problem);
}

bool readTiff(const std::vector<uint8_t>& bytes, bool heights, Raster& out, std::string* error) {
    // An empty read returns early, because `at` may then equal the size, where there is no element
    // to point to. Otherwise `memcpy` returns `to`, which counts as true.
    const auto read = [&](uint64_t at, void* to, size_t count) { return count == 0 || std::memcpy(to, &bytes[at], count); };
    return readTiff({bytes.size(), read}, heights, 0, out, error);
}
