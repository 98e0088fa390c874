#pragma once
// How a TIFF file stores its pixels, and the strips or tiles that it cuts them into.

#include <cstdint>
#include <string>
#include <vector>

#include "formats/terrain/tiff_directory.h"

enum SampleFormat : int { kUnsignedSamples = 1, kSignedSamples = 2, kFloatSamples = 3 };
inline constexpr int kWhiteIsZero = 0, kPalette = 3;

struct TiffLayout {
    int width = 0, height = 0;
    int samples = 1, bits = 8, format = kUnsignedSamples;
    int compression = 1, predictor = 1, photometric = 1;
    bool palette = false, alpha = false;
    int64_t blockWidth = 0, blockHeight = 0;  // px
    int64_t across = 0, blocks = 0;           // in a row, and those that the file has
    const Tiff::Entry *offsets = nullptr, *counts = nullptr;

    int sampleBytes() const { return bits / 8; }
    int64_t pixelBytes() const { return int64_t(samples) * sampleBytes(); }
    int64_t blockBytes() const { return blockWidth * blockHeight * pixelBytes(); }
};

// Both return what is wrong with the file, or nothing.
std::string readLayout(const Tiff& tiff, TiffLayout& out);
// All samples of one block, in the machine's byte order; none where the file leaves the block out.
std::string readBlock(const Tiff& tiff, const TiffLayout& layout, int64_t index, std::vector<uint8_t>& block);
