#include "import/tiff.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <charconv>
#include <cmath>
#include <limits>
#include <new>
#include <span>
#include <string_view>
#include <type_traits>

#include "geometry/parallel.h"
#include "import/byte_order.h"
#include "import/geo_keys.h"
#include "import/tiff_codecs.h"

namespace {

constexpr double kLowest = -100'000, kHighest = 1'000'000;  // m; values beyond stand for "no data"

// What a hostile file may ask for: blocks far larger than the image cost time and memory.
constexpr int64_t kMostBlockBytes = int64_t(2) << 30, kMostBytes = int64_t(8) << 30;
constexpr int64_t kLargeBlock = 64 << 20;  // bytes; several of these at once would fill the memory

enum Tag : uint16_t {
    kImageWidth = 256,
    kImageLength = 257,
    kBitsPerSample = 258,
    kCompression = 259,
    kPhotometric = 262,
    kStripOffsets = 273,
    kSamplesPerPixel = 277,
    kRowsPerStrip = 278,
    kStripByteCounts = 279,
    kPlanarConfiguration = 284,
    kPredictor = 317,
    kColorMap = 320,
    kTileWidth = 322,
    kTileLength = 323,
    kTileOffsets = 324,
    kTileByteCounts = 325,
    kExtraSamples = 338,
    kSampleFormat = 339,
    kModelPixelScale = 33550,
    kModelTiepoint = 33922,
    kModelTransformation = 34264,
    kGeoKeyDirectory = 34735,
    kNoData = 42113,
};
enum FieldType : uint16_t { kAscii = 2 };
enum Compression : int { kNone = 1, kLzw = 5, kDeflate = 8, kPackBits = 32773, kOldDeflate = 32946, kJpeg = 7 };
enum Predictor : int { kDifferences = 2, kFloatPlanes = 3 };
enum SampleFormat : int { kUnsigned = 1, kSigned = 2, kFloat = 3 };
constexpr int kWhiteIsZero = 0, kPalette = 3;

struct Tiff {
    struct Entry {
        uint16_t tag = 0, type = 0;
        uint32_t count = 0;
        uint64_t at = 0;  // of the first value
    };

    const std::vector<uint8_t>& bytes;
    ByteOrder order = ByteOrder::Little;
    std::vector<Entry> entries;

    template <class T>
    T read(uint64_t at) const {  // 0 beyond the end of the file
        return at + sizeof(T) <= bytes.size() ? numberAt<T>(&bytes[at], order) : T(0);
    }

    static int sizeOf(uint16_t type);
    double num(const Entry& entry, uint32_t index) const;

    const Entry* find(Tag tag) const {
        const auto found = std::find_if(entries.begin(), entries.end(), [tag](const Entry& e) { return e.tag == tag; });
        return found == entries.end() ? nullptr : &*found;
    }
    double value(Tag tag, uint32_t index, double absent) const {
        const Entry* entry = find(tag);
        return entry && index < entry->count ? num(*entry, index) : absent;
    }
    int integer(Tag tag, int absent) const {
        const double found = value(tag, 0, absent);
        return std::abs(found) <= std::numeric_limits<int>::max() ? int(found) : std::numeric_limits<int>::min();
    }
    bool holds(const Entry& entry) const { return entry.at + uint64_t(entry.count) * sizeOf(entry.type) <= bytes.size(); }
};

int Tiff::sizeOf(uint16_t type) {
    constexpr int kSizes[] = {1, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8};
    return type < std::size(kSizes) ? kSizes[type] : 1;
}

double Tiff::num(const Entry& entry, uint32_t index) const {
    const uint64_t at = entry.at + uint64_t(index) * sizeOf(entry.type);
    switch (entry.type) {
        case 1:
        case 7:
            return read<uint8_t>(at);
        case 3:
            return read<uint16_t>(at);
        case 4:
            return read<uint32_t>(at);
        case 5: {
            const uint32_t divisor = read<uint32_t>(at + 4);
            return divisor ? double(read<uint32_t>(at)) / divisor : 0;
        }
        case 8:
            return read<int16_t>(at);
        case 9:
            return read<int32_t>(at);
        case 11:
            return read<float>(at);
        case 12:
            return read<double>(at);
        default:
            return 0;
    }
}

// Each step returns what is wrong with the file, or nothing.
std::string readDirectory(Tiff& tiff) {
    constexpr int kClassic = 42, kBig = 43;
    const std::vector<uint8_t>& bytes = tiff.bytes;
    const std::string_view mark = bytes.size() < 8 ? "" : std::string_view(reinterpret_cast<const char*>(bytes.data()), 2);
    tiff.order = mark == "MM" ? ByteOrder::Big : ByteOrder::Little;
    const int version = tiff.read<uint16_t>(2);
    if ((mark != "II" && mark != "MM") || (version != kClassic && version != kBig)) return "not a TIFF file";
    if (version == kBig) return "BigTIFF is not supported: save it as a classic GeoTIFF (gdal_translate -co BIGTIFF=NO)";
    const uint64_t directory = tiff.read<uint32_t>(4);
    if (directory + 2 > bytes.size()) return "damaged TIFF (no image directory)";

    tiff.entries.resize(tiff.read<uint16_t>(directory));
    uint64_t at = directory + 2;
    for (Tiff::Entry& entry : tiff.entries) {
        entry = {tiff.read<uint16_t>(at), tiff.read<uint16_t>(at + 2), tiff.read<uint32_t>(at + 4), at + 8};
        if (uint64_t(entry.count) * Tiff::sizeOf(entry.type) > 4) entry.at = tiff.read<uint32_t>(at + 8);
        at += 12;
    }
    return "";
}

// How the pixels are stored.
struct Layout {
    int width = 0, height = 0;
    int samples = 1, bits = 8, format = kUnsigned;
    int compression = kNone, predictor = 1, photometric = 1;
    bool palette = false, alpha = false;
    int64_t blockWidth = 0, blockHeight = 0;
    int64_t across = 0, blocks = 0;
    const Tiff::Entry *offsets = nullptr, *counts = nullptr;

    int sampleBytes() const { return bits / 8; }
    int64_t pixelBytes() const { return int64_t(samples) * sampleBytes(); }
    int64_t blockBytes() const { return blockWidth * blockHeight * pixelBytes(); }
};

std::string readPixelFormat(const Tiff& tiff, Layout& l) {
    l.width = tiff.integer(kImageWidth, 0);
    l.height = tiff.integer(kImageLength, 0);
    if (l.width < 1 || l.height < 1) return "TIFF without a size";
    if (int64_t(l.width) * l.height > kMostPixels) return "image too large (over 400 megapixels)";

    l.samples = tiff.integer(kSamplesPerPixel, 1);
    if (l.samples > 1 && tiff.integer(kPlanarConfiguration, 1) != 1)
        return "planar TIFF layout is not supported (use -co INTERLEAVE=PIXEL)";
    l.bits = tiff.integer(kBitsPerSample, 8);
    l.format = tiff.integer(kSampleFormat, kUnsigned);
    const bool halfFloats = l.bits == 16 && l.format == kFloat;
    if ((l.bits != 8 && l.bits != 16 && l.bits != 32 && l.bits != 64) || halfFloats)
        return "unsupported sample size (" + std::to_string(l.bits) + " bits)";

    l.compression = tiff.integer(kCompression, kNone);
    if (l.compression == kJpeg) return "JPEG-compressed TIFF is not supported: use -co COMPRESS=DEFLATE or LZW";
    constexpr int kKnown[] = {kNone, kLzw, kDeflate, kPackBits, kOldDeflate};
    if (std::find(std::begin(kKnown), std::end(kKnown), l.compression) == std::end(kKnown))
        return "unsupported TIFF compression (" + std::to_string(l.compression) + ")";

    l.predictor = tiff.integer(kPredictor, 1);
    l.photometric = tiff.integer(kPhotometric, 1);
    l.palette = l.photometric == kPalette && tiff.find(kColorMap);
    // The last sample is transparency unless the file says that it is something else, such as near infrared.
    const int colours = l.samples == 2 ? 1 : 3;
    l.alpha = l.samples > colours && tiff.value(kExtraSamples, 0, 2) != 0;
    return "";
}

std::string readBlockLayout(const Tiff& tiff, Layout& l) {
    constexpr const char* kDamaged = "damaged TIFF (no image data)";
    const bool tiles = tiff.find(kTileWidth);
    l.blockWidth = tiles ? tiff.integer(kTileWidth, 0) : l.width;
    // Not as an integer: one strip for everything is often written as 2^32 - 1 rows.
    l.blockHeight =
        tiles ? tiff.integer(kTileLength, l.height) : int64_t(std::min<double>(l.height, tiff.value(kRowsPerStrip, 0, l.height)));
    l.offsets = tiff.find(tiles ? kTileOffsets : kStripOffsets);
    l.counts = tiff.find(tiles ? kTileByteCounts : kStripByteCounts);
    if (!l.offsets || l.blockWidth < 1 || l.blockHeight < 1 || l.samples < 1) return kDamaged;
    if (!tiff.holds(*l.offsets) || (l.counts && !tiff.holds(*l.counts))) return "damaged TIFF (data past the end)";

    l.across = (l.width + l.blockWidth - 1) / l.blockWidth;
    const int64_t down = (l.height + l.blockHeight - 1) / l.blockHeight;
    l.blocks = std::min<int64_t>(l.across * down, l.offsets->count);
    // In floating point, as the product of these may not fit.
    const double block = double(l.blockWidth) * l.blockHeight * l.pixelBytes();
    if (block > kMostBlockBytes || block * l.blocks > kMostBytes) return "TIFF with too large blocks (use -co TILED=YES)";
    return "";
}

// The packed bytes of a block; false when they reach beyond the end of the file.
bool findBlock(const Tiff& tiff, const Layout& l, int64_t index, std::span<const uint8_t>& out) {
    const double size = double(tiff.bytes.size()), offset = tiff.num(*l.offsets, uint32_t(index));
    const double count = l.counts && index < l.counts->count ? tiff.num(*l.counts, uint32_t(index)) : size - offset;
    if (!(offset >= 0 && count >= 0 && offset + count <= size)) return false;
    // No encoder makes a block twice as long as its contents: reading on would only take time.
    const size_t most = size_t(2 * l.blockBytes() + 1024);
    out = std::span(tiff.bytes).subspan(size_t(offset), std::min(size_t(count), most));
    return true;
}

bool unpack(const Tiff& tiff, const Layout& l, std::span<const uint8_t> packed, std::vector<uint8_t>& block) {
    block.assign(size_t(l.blockBytes()), 0);
    bool sound = true;
    if (l.compression == kNone)
        std::copy_n(packed.begin(), std::min(packed.size(), block.size()), block.begin());
    else if (l.compression == kLzw)
        sound = lzwDecode(packed, block);
    else if (l.compression == kPackBits)
        packBitsDecode(packed, block);
    else
        sound = deflateDecode(packed, block);
    if (!sound) return false;

    const int bytes = l.sampleBytes();
    const bool foreign = (tiff.order == ByteOrder::Little) != (std::endian::native == std::endian::little);
    if (foreign && bytes > 1 && l.predictor != kFloatPlanes)
        for (auto sample = block.begin(); sample != block.end(); sample += bytes) std::reverse(sample, sample + bytes);
    const size_t rowBytes = size_t(l.blockWidth * l.pixelBytes());
    if (l.predictor == kDifferences || l.predictor == kFloatPlanes)
        for (size_t row = 0; row < block.size(); row += rowBytes) {
            const auto undo = l.predictor == kDifferences ? undoDifferences : undoFloatPlanes;
            undo(std::span(block).subspan(row, rowBytes), l.samples, bytes);
        }
    return true;
}

using Palette = std::vector<std::array<uint8_t, 3>>;

Palette readPalette(const Tiff& tiff, const Layout& l) {
    if (!l.palette || l.bits > 16) return {};
    const Tiff::Entry& map = *tiff.find(kColorMap);
    Palette palette(size_t(1) << l.bits);
    for (size_t i = 0; i < palette.size(); ++i)
        for (size_t c = 0; c < 3; ++c) palette[i][c] = uint8_t(tiff.num(map, uint32_t(c * palette.size() + i)) / 257);
    return palette;
}

template <class T>
uint8_t channel(T value) {
    if constexpr (sizeof(T) == 1) return uint8_t(value);
    double white = 1;
    if constexpr (std::is_integral_v<T>) white = double(std::numeric_limits<std::make_unsigned_t<T>>::max());
    const double level = value / white * 255;
    return level > 0 ? uint8_t(std::min(level, 255.)) : 0;  // 0 for NaN, too
}

template <class T>
T sampleAt(const uint8_t* at) {
    T value;
    std::memcpy(&value, at, sizeof(T));
    return value;
}

// Turns blocks into pixels of the raster; T is the type of the samples.
template <class T>
struct PixelWriter {
    const Layout& layout;
    const Palette& palette;
    double noData;  // NaN = none
    Raster& out;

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
            if (layout.alpha) to[3] = sample(samples == 2 ? 1 : 3);
        }
    }

    void operator()(int64_t index, const std::vector<uint8_t>& block) const {
        const int64_t left = index % layout.across * layout.blockWidth, top = index / layout.across * layout.blockHeight;
        const int64_t columns = std::min(layout.blockWidth, layout.width - left);
        const int64_t rows = std::min(layout.blockHeight, layout.height - top);
        for (int64_t row = 0; row < rows; ++row) {
            const uint8_t* from = &block[size_t(row * layout.blockWidth * layout.pixelBytes())];
            const size_t to = size_t((top + row) * layout.width + left);
            if (out.heights.empty())
                colours(from, &out.rgba[to * 4], columns);
            else
                heights(from, &out.heights[to], columns);
        }
    }
};

template <class T>
std::string readBlocks(const Tiff& tiff, const Layout& l, double noData, Raster& out) {
    const Palette palette = readPalette(tiff, l);
    const PixelWriter<T> write{l, palette, noData, out};
    std::atomic<const char*> problem = nullptr;
    const auto one = [&](size_t index) {
        if (problem) return;
        std::span<const uint8_t> packed;
        if (!findBlock(tiff, l, int64_t(index), packed)) {
            problem = "damaged TIFF (data past the end)";
            return;
        }
        // Elevation models leave out the blocks without data.
        if (packed.empty() && !out.heights.empty()) return;
        try {
            std::vector<uint8_t> block;
            if (unpack(tiff, l, packed, block))
                write(int64_t(index), block);
            else
                problem = l.compression == kLzw ? "damaged LZW data" : "damaged Deflate data";
        } catch (const std::bad_alloc&) {
            problem = "not enough memory for this image";
        }
    };
    if (l.blockBytes() > kLargeBlock)
        for (size_t i = 0; i < size_t(l.blocks); ++i) one(i);
    else
        inParallel(size_t(l.blocks), one);
    return problem ? problem.load() : "";
}

std::string readPixels(const Tiff& tiff, const Layout& l, double noData, Raster& out) {
    switch (l.bits) {
        case 8:
            return l.format == kSigned ? readBlocks<int8_t>(tiff, l, noData, out) : readBlocks<uint8_t>(tiff, l, noData, out);
        case 16:
            return l.format == kSigned ? readBlocks<int16_t>(tiff, l, noData, out) : readBlocks<uint16_t>(tiff, l, noData, out);
        case 32:
            if (l.format == kFloat) return readBlocks<float>(tiff, l, noData, out);
            return l.format == kSigned ? readBlocks<int32_t>(tiff, l, noData, out) : readBlocks<uint32_t>(tiff, l, noData, out);
        default:
            if (l.format == kFloat) return readBlocks<double>(tiff, l, noData, out);
            return l.format == kSigned ? readBlocks<int64_t>(tiff, l, noData, out) : readBlocks<uint64_t>(tiff, l, noData, out);
    }
}

double readNoData(const Tiff& tiff) {
    const Tiff::Entry* entry = tiff.find(kNoData);
    if (!entry || entry->type != kAscii || entry->at >= tiff.bytes.size()) return NAN;
    const char* text = reinterpret_cast<const char*>(&tiff.bytes[entry->at]);
    const char* end = text + std::min<uint64_t>(entry->count, tiff.bytes.size() - entry->at);
    while (text != end && (*text == ' ' || *text == '+')) ++text;
    double value = 0;
    const auto [_, code] = std::from_chars(text, end, value);
    return code == std::errc() ? value : NAN;
}

int keyOf(const Tiff& tiff, const Tiff::Entry& directory, int id) {
    // No writer stores other than small positive numbers, and a cast of others may overflow.
    const auto value = [&](size_t i) { return std::clamp(tiff.num(directory, uint32_t(i)), 0., 65535.); };
    return geoKey(value, directory.count, id);
}

int epsgFromGeoKeys(const Tiff& tiff, const Tiff::Entry& directory) {
    constexpr int kGeographicModel = 2;
    const auto code = [&](int id) {
        const int value = keyOf(tiff, directory, id);
        return value == kUserDefinedSystem ? 0 : value;
    };
    if (const int projected = code(kProjectedTypeKey)) return projected;
    return keyOf(tiff, directory, kModelTypeKey) == kGeographicModel ? code(kGeographicTypeKey) : 0;
}

void readGeoreference(const Tiff& tiff, Raster& out) {
    const auto has = [&](Tag tag, uint32_t count) {
        const Tiff::Entry* entry = tiff.find(tag);
        return entry && entry->count >= count ? entry : nullptr;
    };
    double* t = out.transform;
    if (const Tiff::Entry* matrix = has(kModelTransformation, 16)) {
        constexpr int kPlaces[] = {3, 0, 1, 7, 4, 5};
        for (int i = 0; i < 6; ++i) t[i] = tiff.num(*matrix, kPlaces[i]);
        out.georeferenced = true;
    } else if (const Tiff::Entry* tie = has(kModelTiepoint, 6)) {
        const double sx = tiff.value(kModelPixelScale, 0, 1), sy = tiff.value(kModelPixelScale, 1, 1);
        const double placed[] = {tiff.num(*tie, 3) - tiff.num(*tie, 0) * sx, sx, 0,
                                 tiff.num(*tie, 4) + tiff.num(*tie, 1) * sy, 0,  -sy};
        std::copy_n(placed, 6, t);
        out.georeferenced = true;
    }

    constexpr int kPixelIsPoint = 2;
    const Tiff::Entry* keys = tiff.find(kGeoKeyDirectory);
    if (!keys) return;
    out.epsg = epsgFromGeoKeys(tiff, *keys);
    if (out.georeferenced && keyOf(tiff, *keys, kRasterTypeKey) == kPixelIsPoint) {
        t[0] -= (t[1] + t[2]) / 2;
        t[3] -= (t[4] + t[5]) / 2;
    }
}

}  // namespace

bool readTiff(const std::vector<uint8_t>& bytes, bool heights, Raster& out, std::string* error) {
    Tiff tiff{bytes, ByteOrder::Little, {}};
    Layout layout;
    std::string problem = readDirectory(tiff);
    if (problem.empty()) problem = readPixelFormat(tiff, layout);
    if (problem.empty()) problem = readBlockLayout(tiff, layout);
    if (problem.empty()) {
        out = {};
        out.width = layout.width;
        out.height = layout.height;
        out.elevation = layout.samples == 1 && !layout.palette && (layout.bits >= 16 || layout.format == kFloat);
        const size_t pixels = size_t(layout.width) * layout.height;
        if (heights)
            out.heights.assign(pixels, NAN);
        else
            out.rgba.assign(pixels * 4, 255);
        problem = readPixels(tiff, layout, readNoData(tiff), out);
    }
    if (problem.empty()) {
        readGeoreference(tiff, out);
        return true;
    }
    if (error) *error = problem;
    return false;
}
