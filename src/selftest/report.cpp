// What the run found, for people and for programs, in one archive.

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <nlohmann/json.hpp>
#include <sstream>

#include "selftest/self_test_run.h"
#include "selftest/zip_writer.h"
#include "services/diag.h"
#include "services/files.h"
#include "services/platform.h"
#include "services/shown_text.h"
#include "services/version.h"

namespace fs = std::filesystem;
using nlohmann::json;

namespace {

constexpr uintmax_t kLargestCrash = (64u << 20) - 1;  // bytes

// The user's own name often stands in it.
std::string withoutHome(std::string text) {
    const std::string home = homeDir();
    if (home.size() < 2) return text;
    for (size_t at = 0; (at = text.find(home, at)) != std::string::npos; ++at) {
        const char after = at + home.size() < text.size() ? text[at + home.size()] : '/';
        if (!std::isalnum(static_cast<unsigned char>(after))) text.replace(at, home.size(), "~");  // not /home/anna for /home/ann
    }
    return text;
}

void addCleaned(ZipWriter& archive, const std::string& name, const std::string& path) {
    std::string text;
    if (readFile(path, text)) archive.add(name, withoutFileNames(text, AfterPath::Kept));
}

void addCrashes(ZipWriter& archive, const std::string& folder) {
    std::error_code code;
    for (fs::recursive_directory_iterator entry(folder, code), end; !code && entry != end; entry.increment(code)) {
        std::error_code unread;
        if (!entry->is_regular_file(unread) || entry->file_size(unread) > kLargestCrash || unread) continue;
        addCleaned(archive, "crashes/" + entry->path().filename().string(), entry->path().string());
    }
}

std::string jsonReport(const SelfTest& test) {
    const diag::Gpu gpu = diag::gpu();
    json checks = json::array();
    for (const Check& check : test.checks)
        checks.push_back({{"group", check.group},
                          {"name", check.name},
                          {"result", resultWord(check.result)},
                          {"detail", withoutHome(check.detail)},
                          {"ms", check.ms}});
    const json report = {{"version", kVersion},
                         {"release", kReleaseDate},
                         {"gpu", {{"vendor", gpu.vendor}, {"renderer", gpu.renderer}, {"version", gpu.version}}},
                         {"checks", std::move(checks)},
                         {"answers",
                          {{"looksRight", test.looksRight},
                           {"looksWrong", test.looksWrong},
                           {"fileDialog", withoutHome(test.fileDialog)},
                           {"notes", test.notes}}}};
    return report.dump(2, ' ', false, json::error_handler_t::replace);
}

std::string answers(const SelfTest& test) {
    std::string text = "\nThe tester's answers\n--------------------\nPictures look right: ";
    text += test.looksRight < 0 ? "not answered\n" : test.looksRight ? "yes\n" : "no\n";
    if (test.looksRight == 0 && *test.looksWrong) text += std::string("What looks wrong: ") + test.looksWrong + "\n";
    text += "File dialog: " + test.fileDialog + "\n";
    if (*test.notes) text += std::string("Notes: ") + test.notes + "\n";
    return text;
}

}  // namespace

std::string SelfTest::reportText() const {
    const diag::Gpu gpu = diag::gpu();
    std::string text = "Korvantis System Check\n======================\n\n";
    text += std::string("Korvantis ") + kVersion + " (released " + kReleaseDate + "), checked " + stamp("%Y-%m-%d %H:%M") + "\n";
    text += diag::describeSystem();
    if (!text.ends_with('\n')) text += '\n';
    text += "graphics: " + gpu.vendor + " | " + gpu.renderer + " | OpenGL " + gpu.version + " | GLSL " + gpu.glsl + "\n\n";
    text += std::to_string(count(Result::Pass)) + " passed, " + std::to_string(count(Result::Warn)) + " notes, " +
            std::to_string(count(Result::Fail)) + " failed\n\n";
    for (const Check& check : checks) {
        char time[32] = "";
        if (check.ms > 0) std::snprintf(time, sizeof time, " (%.0f ms)", check.ms);
        text += std::string("[") + resultWord(check.result) + "] " + check.group + " / " + check.name + time + ": " +
                check.detail + "\n";
    }
    if (!options.autoRun) text += answers(*this);
    return withoutHome(text);
}

bool SelfTest::writeReport(std::string* error) {
    ZipWriter archive;
    archive.add("report.txt", reportText());
    archive.add("report.json", jsonReport(*this));
    std::error_code code;
    for (fs::directory_iterator shot(workDir + "/shots", code), end; !code && shot != end; shot.increment(code))
        archive.addFile("screenshots/" + shot->path().filename().string(), shot->path().string());
    addCleaned(archive, "logs/korvantis.log", diag::logPath());
    addCleaned(archive, "logs/korvantis.prev.log", diag::supportDir() + "/Logs/korvantis.prev.log");
    addCrashes(archive, diag::supportDir() + "/Crashes");
    if (!openDrivePath.empty()) archive.addFile("exports/Test town.xodr", openDrivePath);

    if (reportPath.empty())
        reportPath = !options.outPath.empty() ? options.outPath
                                              : desktopDir() + "/Korvantis System Check " + stamp("%Y-%m-%d %H%M") + ".zip";
    return archive.write(reportPath, error);
}
