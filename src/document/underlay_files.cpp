#include "document/underlay_files.h"

#include <filesystem>
#include <utility>

#include "model/network.h"

namespace fs = std::filesystem;

std::string underlayFile(const std::string& stored, const std::string& mapPath) {
    std::error_code unreadable;
    if (mapPath.empty() || fs::exists(stored, unreadable)) return stored;
    const fs::path beside = fs::path(mapPath).parent_path() / fs::path(stored).filename();
    return fs::is_regular_file(beside, unreadable) ? beside.string() : stored;
}

bool settleUnderlays(Network& map, const std::string& mapPath) {
    bool changed = false;
    for (UnderlayRef& layer : map.underlays) {
        std::string found = underlayFile(layer.path, mapPath);
        changed |= found != layer.path;
        layer.path = std::move(found);
    }
    return changed;
}

std::string missingUnderlays(const Network& map, const std::string& mapPath) {
    std::string names;
    for (const UnderlayRef& layer : map.underlays) {
        std::error_code unreadable;
        if (fs::exists(underlayFile(layer.path, mapPath), unreadable)) continue;
        names += (names.empty() ? "" : ", ") + fs::path(layer.path).filename().string();
    }
    return names;
}
