#pragma once
// Aerial images and elevation models from files, with their place on Earth where the file or its companions tell it.

#include <cstdint>
#include <string>
#include <vector>

struct Raster {
    int width = 0, height = 0;
    // One of them, rows from the top.
    std::vector<uint8_t> rgba;   // 4 bytes a pixel
    std::vector<float> heights;  // m, NaN = no data
    int shrink = 1;              // each pixel of `rgba` is the mean of so many of the image by so many

    bool georeferenced = false;
    // Model x = t0 + t1 column + t2 row, y = t3 + t4 column + t5 row, counted from the outer corner of the first pixel.
    double transform[6] = {0, 1, 0, 0, 0, -1};
    int epsg = 0;     // of the model's coordinates, 0 = unknown
    double unit = 0;  // m, of the model's coordinates in the file, 0 = not named; `readRaster` makes metres of them
    std::string note;
    bool elevation = false;  // looks like an elevation model
};

inline constexpr int64_t kMostPixels = 400'000'000;

// A TIFF, or any common picture format with a world file (".wld", ".pgw" ...) and a projection file (".prj") beside it. Reads
// either heights or colours, these shrunk to at most `mostSide` pixels along a side (0 = as they are): a large image takes a lot
// of memory. On failure `error` gets one sentence.
bool readRaster(const std::string& path, bool heights, Raster& out, std::string* error = nullptr, int mostSide = 0);
