#include "project/project_folder.h"

#include <filesystem>
#include <nlohmann/json.hpp>
#include <unordered_map>

#include "services/disks.h"
#include "services/files.h"

namespace fs = std::filesystem;
using nlohmann::json;

bool isProjectFolder(const std::string& folder) {
    const std::string path = folder + "/" + kProjectFile;
    if (!diskAnswers(path, kDiskWakeUp)) return false;
    std::error_code missing;
    const fs::file_time_type changed = fs::last_write_time(path, missing);
    if (missing) return false;
    // The start screen asks for every map in every frame, and the file may be a map of many megabytes.
    struct Answer {
        fs::file_time_type changed;
        bool project;
    };
    thread_local std::unordered_map<std::string, Answer> answers;
    const auto known = answers.find(path);
    if (known != answers.end() && known->second.changed == changed) return known->second.project;

    std::string text;
    readPlainFile(path, text);
    const json file = json::parse(text, nullptr, false);
    // A damaged list may well be a project's: opening it says what is wrong.
    const bool project = file.is_discarded() || (file.is_object() && (file.contains("maps") || file.contains("worlds")));
    answers[path] = {changed, project};
    return project;
}

std::string projectName(const std::string& folder) {
    std::string text;
    readPlainFile(folder + "/" + kProjectFile, text);
    const json file = json::parse(text, nullptr, false);
    const auto name = file.is_object() ? file.find("name") : file.end();
    return name != file.end() && name->is_string() ? name->get<std::string>() : fs::path(folder).filename().string();
}

void setProjectName(const std::string& folder, const std::string& name) {
    const std::string path = folder + "/" + kProjectFile;
    std::string text;
    if (!readPlainFile(path, text)) return;
    json file = json::parse(text, nullptr, false);
    if (!file.is_object()) return;
    file["name"] = name;
    replaceFile(path, file.dump(2, ' ', false, json::error_handler_t::replace));
}
