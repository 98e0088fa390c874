#include "formats/opendrive/odr_read_back.h"

#include <unistd.h>

#include <filesystem>

namespace fs = std::filesystem;

OdrReadBack readBackOpenDrive(const Network& map, const GeoCache& cache, const std::string& name) {
    OdrReadBack back;
    std::error_code code;
    const fs::path folder = fs::temp_directory_path(code);
    if (code) {
        back.error = "there is no folder for temporary files";
        return back;
    }
    // Several of us may check maps at the same time.
    const std::string path = (folder / (name + "_" + std::to_string(getpid()) + ".xodr")).string();
    back.written = exportOpenDrive(map, cache, path, &back.error, &back.stats);
    back.read = back.written && readOpenDrive(path, back.map, back.error);
    fs::remove(path, code);
    return back;
}
