#pragma once
// Heightmaps: a greyscale picture or a RAW file gives a map's terrain its heights.

#include <string>
#include <vector>

#include "model/network.h"

struct HeightmapImportOptions {
    float min = 0, max = 100;  // m, height of black and of white; black may be the higher one
    bool sidecar = true;       // a ".json" file beside the heightmap with "minHeight" and "maxHeight" takes their place
    bool redrape = true;       // lay the roads on the new ground (geometry/roads_on_land.h)
};

struct Heightmap {
    int width = 0, height = 0;
    std::vector<float> samples;  // 0 black to 1 white, the northern row first
    float black = 0, white = 0;  // m
};

// Stretches the heightmap over the whole terrain, north up; the grid itself stays. RAW files (".r16", ".raw") are square, 16-bit
// little-endian. On failure nothing changes and `error` gets one sentence.
bool importHeightmap(Network& map, const std::string& path, const HeightmapImportOptions& options = {},
                     std::string* error = nullptr);

// Its two steps. A large picture takes seconds to read.
bool readHeightmap(const std::string& path, const HeightmapImportOptions& options, Heightmap& out, std::string* error);
void applyHeightmap(Network& map, const Heightmap& heightmap, const HeightmapImportOptions& options);
