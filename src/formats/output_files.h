#pragma once
// The files of one export. They appear together once all of them are complete, or not at all.

#include <deque>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "services/files.h"

class OutputFiles {
public:
    explicit OutputFiles(std::string main) : main_(std::move(main)) {}
    ~OutputFiles();
    OutputFiles(const OutputFiles&) = delete;
    OutputFiles& operator=(const OutputFiles&) = delete;

    // Makes the file's folder when there is none. The writer lives as long as this object.
    FileWriter& add(const std::string& path);
    void add(const std::string& path, std::string_view content);

    bool opened() const;  // false tells early that `commit` will fail
    bool commit(std::string* error);

private:
    std::string main_;  // what the user asked for, named where a file cannot be made
    std::deque<FileWriter> files_;
    std::set<std::string> paths_;
    std::string doubled_;  // a path that two of the files were to have
    std::vector<std::string> newFolders_;
};
