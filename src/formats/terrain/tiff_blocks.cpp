/*
 * Finds out how the pixels of a TIFF are divided into blocks, and unpacks single blocks.
 * `readLayout` has to succeed first: it checks the pixel format, then the tiles or strips, and
 * fills the `TiffLayout` that `readBlock` relies on. `readBlock` fetches the bytes, unpacks them,
 * puts them into the byte order of the machine and undoes the predictor. It writes only to the
 * caller's block, so threads can share one layout.
 */
#include "formats/terrain/tiff_blocks.h"

#include <algorithm>
#include <bit>
#include <span>

#include "formats/terrain/raster.h"
#include "formats/terrain/tiff_codecs.h"

namespace {

enum Compression : int { kNone = 1, kLzw = 5, kDeflate = 8, kPackBits = 32773, kOldDeflate = 32946, kJpeg = 7 };
enum Predictor : int { kDifferences = 2, kFloatPlanes = 3 };

// What a hostile file may ask for: blocks far larger than the image, or of a pixel each, cost time and memory.
constexpr int64_t kMostBlockBytes = int64_t(2) << 30, kMostBytes = int64_t(8) << 30, kMostBlocks = 4'000'000;

constexpr const char* kPastTheEnd = "damaged TIFF (data past the end)";

std::string readPixelFormat(const Tiff& tiff, TiffLayout& l) {
    l.width = tiff.integer(kImageWidth, 0);
    l.height = tiff.integer(kImageLength, 0);
    if (l.width < 1 || l.height < 1) return "TIFF without a size";
    if (int64_t(l.width) * l.height > kMostPixels) return "image too large (over 400 megapixels)";

    l.samples = tiff.integer(kSamplesPerPixel, 1);
    // With one sample a pixel, both arrangements are the same.
    if (l.samples > 1 && tiff.integer(kPlanarConfiguration, 1) != 1)
        return "planar TIFF layout is not supported (use -co INTERLEAVE=PIXEL)";
    l.bits = tiff.integer(kBitsPerSample, 8);
    l.format = tiff.integer(kSampleFormat, kUnsignedSamples);
    // `readPixels` has no type for floats of 16 bits and would take them for integers.
    const bool halfFloats = l.bits == 16 && l.format == kFloatSamples;
    if ((l.bits != 8 && l.bits != 16 && l.bits != 32 && l.bits != 64) || halfFloats)
        return "unsupported sample size (" + std::to_string(l.bits) + " bits)";

    l.compression = tiff.integer(kCompression, kNone);
    if (l.compression == kJpeg) return "JPEG-compressed TIFF is not supported: use -co COMPRESS=DEFLATE or LZW";
    constexpr int kKnown[] = {kNone, kLzw, kDeflate, kPackBits, kOldDeflate};
    if (std::find(std::begin(kKnown), std::end(kKnown), l.compression) == std::end(kKnown))
        return "unsupported TIFF compression (" + std::to_string(l.compression) + ")";

    l.predictor = tiff.integer(kPredictor, 1);
    l.photometric = tiff.integer(kPhotometric, 1);
    // Without a colour map the samples are shown as they are; `readPalette` depends on this check.
    l.palette = l.photometric == kPalette && tiff.find(kColorMap);
    // The last sample is transparency unless the file says that it is something else, such as near infrared.
    const int colours = l.samples == 2 ? 1 : 3;
    // A missing tag counts as 2, so a fourth sample is alpha by default. If the tag says 0, four
    // samples are read as three colours and the fourth is ignored.
    l.alpha = l.samples > colours && tiff.value(kExtraSamples, 0, 2) != 0;
    return "";
}

std::string readBlockLayout(const Tiff& tiff, TiffLayout& l) {
    constexpr const char* kDamaged = "damaged TIFF (no image data)";
    const bool tiles = tiff.find(kTileWidth);
    // A strip is treated as a tile as wide as the image, so the rest of the code needs no
    // distinction.
    l.blockWidth = tiles ? tiff.integer(kTileWidth, 0) : l.width;
    // Not as an integer: one strip for everything is often written as 2^32 - 1 rows.
    l.blockHeight =
        tiles ? tiff.integer(kTileLength, l.height) : int64_t(std::min<double>(l.height, tiff.value(kRowsPerStrip, 0, l.height)));
    l.offsets = tiff.find(tiles ? kTileOffsets : kStripOffsets);
    l.counts = tiff.find(tiles ? kTileByteCounts : kStripByteCounts);
    if (!l.offsets || l.blockWidth < 1 || l.blockHeight < 1 || l.samples < 1) return kDamaged;
    if (!tiff.holds(*l.offsets) || (l.counts && !tiff.holds(*l.counts))) return kPastTheEnd;

    // Rounded up: 1000 columns in tiles of 256 need 4.
    l.across = (l.width + l.blockWidth - 1) / l.blockWidth;
    const int64_t down = (l.height + l.blockHeight - 1) / l.blockHeight;
    // If the file lists fewer offsets than that, the remaining pixels keep their prefill.
    l.blocks = std::min<int64_t>(l.across * down, l.offsets->count);
    // In floating point, as the product of these may not fit.
    const double block = double(l.blockWidth) * l.blockHeight * l.pixelBytes();
    // Limits one block, all of them together and their number. The largest image with four samples
    // of 32 bits, 6.4 GB, still passes.
    if (block > kMostBlockBytes || block * l.blocks > kMostBytes || l.blocks > kMostBlocks)
        return "TIFF with blocks of an odd size (use -co TILED=YES)";
    return "";
}

// Takes back what makes samples pack better.
void undoPredictor(const TiffLayout& l, std::vector<uint8_t>& block) {
    if (l.predictor != kDifferences && l.predictor != kFloatPlanes) return;
    const auto undo = l.predictor == kDifferences ? undoDifferences : undoFloatPlanes;
    // The predictor starts anew in each row of the block. Tiles at the edge count with their full
    // width, padding included.
    const size_t rowBytes = size_t(l.blockWidth * l.pixelBytes());
    for (size_t row = 0; row < block.size(); row += rowBytes)
        undo(std::span(block).subspan(row, rowBytes), l.samples, l.sampleBytes());
}

}  // namespace

std::string readLayout(const Tiff& tiff, TiffLayout& out) {
    const std::string problem = readPixelFormat(tiff, out);
    return problem.empty() ? readBlockLayout(tiff, out) : problem;
}

std::string readBlock(const Tiff& tiff, const TiffLayout& l, int64_t index, std::vector<uint8_t>& block) {
    block.clear();
    const double size = double(tiff.file.size), offset = tiff.num(*l.offsets, uint32_t(index));
    // Without a byte count, everything up to the end of the file may belong to the block.
    const double count = l.counts && index < l.counts->count ? tiff.num(*l.counts, uint32_t(index)) : size - offset;
    // Phrased as a negation so that NaN is refused as well.
    if (!(offset >= 0 && count >= 0 && offset + count <= size)) return kPastTheEnd;
    // The block stays empty, which tells the caller to leave these pixels alone.
    if (count == 0) return "";

    // The block was cleared, so this fills it with zeros, which remain where uncompressed data is
    // too short.
    block.resize(size_t(l.blockBytes()));
    // No encoder makes a block twice as long as its contents: reading on would only take time.
    const size_t length = std::min(size_t(count), l.compression == kNone ? block.size() : 2 * block.size() + 1024);
    std::vector<uint8_t> packed(l.compression == kNone ? 0 : length);
    // Uncompressed data goes straight into the block; `packed` is empty only then.
    if (!tiff.file.read(uint64_t(offset), packed.empty() ? block.data() : packed.data(), length)) return kPastTheEnd;
    if (l.compression == kLzw && !lzwDecode(packed, block)) return "damaged LZW data";
    if (l.compression == kPackBits) packBitsDecode(packed, block);
    if ((l.compression == kDeflate || l.compression == kOldDeflate) && !deflateDecode(packed, block))
        return "damaged Deflate data";

    const int bytes = l.sampleBytes();
    const bool foreign = (tiff.order == ByteOrder::Little) != (std::endian::native == std::endian::little);
    // This has to precede the predictor, which adds up samples as numbers of this machine: a
    // big-endian 1 in 16 bits would count as 256 on a little-endian one. The float predictor
    // stores bytes by their significance, not in file order, so it is left out.
    if (foreign && bytes > 1 && l.predictor != kFloatPlanes)
        for (auto sample = block.begin(); sample != block.end(); sample += bytes) std::reverse(sample, sample + bytes);
    undoPredictor(l, block);
    return "";
}
