#pragma once
// The fields of a TIFF file: a directory of numbered entries, each a list of numbers or a text.

#include <algorithm>
#include <cmath>
#include <limits>
#include <string>
#include <vector>

#include "formats/terrain/byte_order.h"
#include "formats/terrain/tiff.h"

enum TiffTag : uint16_t {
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

struct Tiff {
    struct Entry {
        uint16_t tag = 0, type = 0;
        uint32_t count = 0;
        uint64_t at = 0;  // of the first value
    };

    const ByteSource& file;
    ByteOrder order = ByteOrder::Little;
    std::vector<Entry> entries;

    template <class T>
    T read(uint64_t at) const {  // 0 beyond the end of the file
        uint8_t bytes[sizeof(T)];
        return at + sizeof(T) <= file.size && file.read(at, bytes, sizeof(T)) ? numberAt<T>(bytes, order) : T(0);
    }

    static int sizeOf(uint16_t type);
    double num(const Entry& entry, uint32_t index) const;

    const Entry* find(TiffTag tag) const {
        const auto found = std::find_if(entries.begin(), entries.end(), [tag](const Entry& e) { return e.tag == tag; });
        return found == entries.end() ? nullptr : &*found;
    }
    double value(TiffTag tag, uint32_t index, double absent) const {
        const Entry* entry = find(tag);
        return entry && index < entry->count ? num(*entry, index) : absent;
    }
    int integer(TiffTag tag, int absent) const {
        const double found = value(tag, 0, absent);
        return std::abs(found) <= std::numeric_limits<int>::max() ? int(found) : std::numeric_limits<int>::min();
    }
    bool holds(const Entry& entry) const { return entry.at + uint64_t(entry.count) * sizeOf(entry.type) <= file.size; }
};

// What is wrong with the file, or nothing.
std::string readDirectory(Tiff& tiff);
