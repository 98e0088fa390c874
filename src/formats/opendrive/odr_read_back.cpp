#include "formats/opendrive/odr_read_back.h"

#include <cstdlib>
#include <filesystem>

namespace fs = std::filesystem;

namespace {

// A folder for this user alone, so that nobody can foresee the name of a file in it. Gone with this object.
class PrivateFolder {
public:
    PrivateFolder() {
        std::error_code code;
        std::string name = (fs::temp_directory_path(code) / "korvantis-XXXXXX").string();
        if (!code && mkdtemp(name.data())) path_ = name;
    }
    ~PrivateFolder() {
        std::error_code ignored;
        if (!path_.empty()) fs::remove_all(path_, ignored);
    }
    PrivateFolder(const PrivateFolder&) = delete;
    PrivateFolder& operator=(const PrivateFolder&) = delete;

    const fs::path& path() const { return path_; }  // empty when none could be made

private:
    fs::path path_;
};

}  // namespace

OdrReadBack readBackOpenDrive(const Network& map, const GeoCache& cache) {
    OdrReadBack back;
    const PrivateFolder folder;
    if (folder.path().empty()) {
        back.error = "there is no folder for temporary files";
        return back;
    }
    const std::string path = (folder.path() / "map.xodr").string();
    back.written = exportOpenDrive(map, cache, path, &back.error, &back.stats);
    back.read = back.written && readOpenDrive(path, back.map, back.error);
    return back;
}
