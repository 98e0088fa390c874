#include "services/app_context.h"

#include <cstdlib>
#include <filesystem>

#include "services/disks.h"
#include "services/files.h"
#include "services/platform.h"

namespace fs = std::filesystem;

namespace {

std::string variable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

std::string dataDir() {
    const std::string data = variable("XDG_DATA_HOME");
    return data.starts_with('/') ? data : homeDir() + "/.local/share";
}

bool holdsInstallation(const fs::path& folder) {
    std::error_code code;
    return fs::is_directory(folder / "assets", code) && fs::is_directory(folder / "resources", code);
}

}  // namespace

AppPaths AppPaths::detect(const std::string& root) {
    AppPaths paths;
    paths.root = root;
    const std::string moved = variable("KORVANTIS_HOME");
    paths.documents = moved.empty() ? userFolder("DOCUMENTS", "Documents") + "/Korvantis" : moved + "/Documents";
    paths.support = moved.empty() ? dataDir() + "/korvantis" : moved + "/Support";
    paths.maps = paths.documents + "/Maps";
    paths.projects = paths.documents + "/Projects";
    paths.previews = paths.support + "/Previews";
    paths.autosave = paths.support + "/Autosave";
    paths.mapFolders = {paths.maps, root + "/samples"};
    paths.projectFolders = {paths.projects, root + "/samples"};
    for (const std::string& folder : {paths.maps, paths.projects, paths.previews, paths.autosave}) {
        std::error_code code;  // saving into a folder that cannot be made says so
        // Without its own folders the program autosaves nothing: a slow disk of theirs is waited for.
        if (folder.starts_with(paths.support) || diskAnswers(folder)) fs::create_directories(folder, code);
    }
    return paths;
}

std::string findProjectRoot() {
    if (const std::string root = variable("KORVANTIS_ROOT"); !root.empty()) return root;
    const std::string own = executableFolder(), installed = (fs::path(own).parent_path() / "share/korvantis").string();
    for (const std::string& folder : {own, installed})
        if (holdsInstallation(folder)) return folder;

    std::error_code code;
    fs::path folder = fs::current_path(code);
    for (int up = 0; up <= 4; ++up, folder = folder.parent_path())
        if (holdsInstallation(folder)) return folder.string();
    return own;
}

std::string documentOf(const std::string& infoFile) {
    std::string text;
    readFile(infoFile, text);
    return text.substr(0, text.find('\n'));
}
