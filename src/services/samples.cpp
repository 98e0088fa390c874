#include "services/samples.h"

#include <filesystem>

namespace fs = std::filesystem;

bool isSample(const std::string& root, const std::string& path) {
    if (root.empty() || path.empty()) return false;
    std::error_code code;
    const fs::path within = fs::weakly_canonical(path, code).lexically_relative(fs::weakly_canonical(root + "/samples", code));
    return !within.empty() && *within.begin() != "..";
}
