#pragma once
// Classic TIFF and GeoTIFF files as GIS tools write orthophotos and elevation models: strips or tiles, uncompressed or packed
// with LZW, Deflate or PackBits.

#include <functional>
#include <string>
#include <vector>

#include "formats/terrain/raster.h"

// A file, read piece by piece and by several threads. `read` is asked for nothing beyond `size`.
struct ByteSource {
    uint64_t size = 0;
    std::function<bool(uint64_t at, void* to, size_t count)> read;
};

// With heights or colours; these with at most `mostSide` pixels along a side (0 = as many as there are).
bool readTiff(const ByteSource& file, bool heights, int mostSide, Raster& out, std::string* error = nullptr);
bool readTiff(const std::vector<uint8_t>& bytes, bool heights, Raster& out, std::string* error = nullptr);
