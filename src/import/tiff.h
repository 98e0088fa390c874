#pragma once
// Classic TIFF and GeoTIFF files as GIS tools write orthophotos and elevation models: strips or tiles, uncompressed or packed
// with LZW, Deflate or PackBits.

#include <string>
#include <vector>

#include "import/raster.h"

bool readTiff(const std::vector<uint8_t>& bytes, bool heights, Raster& out, std::string* error = nullptr);
