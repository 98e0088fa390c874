#pragma once
// For the programs that count: a map with its geometry and the assets it names.

#include <cstdio>
#include <filesystem>
#include <string>

#include "document/map_file.h"
#include "geometry/geo_cache.h"
#include "model/catalog.h"

inline void findAssets(const char* program) { initCatalog((std::filesystem::path(program).parent_path() / "assets").string()); }

// Complains on standard error.
inline bool openMap(const std::string& path, Network& map, GeoCache& geo) {
    std::string error;
    if (!loadNetwork(map, path, &error)) {
        std::fprintf(stderr, "%s: %s\n", path.c_str(), error.c_str());
        return false;
    }
    geo.gpu = false;
    geo.update(map);
    return true;
}
