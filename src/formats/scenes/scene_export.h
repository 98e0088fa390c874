#pragma once
// The map as a 3-D scene for other programs.

#include <cstddef>
#include <set>
#include <string>

#include "formats/export_options.h"

struct GeoCache;
struct Network;

struct ExportStats {
    int meshCount = 0, materialCount = 0, textureCount = 0, nodeCount = 0;
    size_t vertexCount = 0, triangleCount = 0;  // a mesh counts once for every node that places it
    std::set<std::string> lostModels;           // keys of those left out: not installed, or damaged
};

// Writes .glb, .gltf, .obj or .usda, by the path's ending. `geo` holds the map's up-to-date geometry, `assets` is the folder of
// the models. The ground truth appears beside the scene together with it; OBJ has none. On failure `error` gets one sentence; it
// and `stats` may be null.
bool exportScene(const Network& map, const GeoCache& geo, const std::string& assets, const std::string& path,
                 const ExportOptions& options, std::string* error, ExportStats* stats);
