#include "formats/output_files.h"

#include <algorithm>
#include <filesystem>

namespace fs = std::filesystem;

OutputFiles::~OutputFiles() {
    files_.clear();
    std::error_code inUse;  // by the files of a finished export
    for (auto folder = newFolders_.rbegin(); folder != newFolders_.rend(); ++folder) fs::remove(*folder, inUse);
}

FileWriter& OutputFiles::add(const std::string& path) {
    const fs::path folder = fs::path(path).parent_path();
    std::error_code failed;  // the file then cannot be opened
    if (!folder.empty() && fs::create_directories(folder, failed)) newFolders_.push_back(folder.string());
    if (!paths_.insert(fs::path(path).lexically_normal().string()).second) doubled_ = path;
    return files_.emplace_back(path);
}

void OutputFiles::add(const std::string& path, std::string_view content) {
    FileWriter& file = add(path);
    file.write(content);
    file.complete();
}

bool OutputFiles::opened() const {
    return std::all_of(files_.begin(), files_.end(), [](const FileWriter& file) { return file.opened(); });
}

bool OutputFiles::commit(std::string* error) {
    if (!doubled_.empty()) return fail(error, "cannot write " + doubled_ + ": two files of this export would have that name");
    if (!opened()) return fail(error, "cannot write " + main_);
    for (const auto step : {&FileWriter::complete, &FileWriter::writeBeside, &FileWriter::commit})
        for (FileWriter& file : files_)
            if (!(file.*step)(error)) return false;
    std::set<std::string> folders;
    for (const std::string& path : paths_) folders.insert(fs::path(path).parent_path().string());
    for (const std::string& folder : folders) removeLeftovers(folder);
    return true;
}
