#include "services/diag.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <mutex>

#include "services/clock.h"
#include "services/crash_handler.h"
#include "services/version.h"

namespace fs = std::filesystem;

namespace {

std::mutex gLogMutex;
std::string gSupport;  // set once, before other threads run
int gLogFile = -1;
int gLockFile = -1;  // held while this session runs
bool gOtherSession = false;

std::string lockPath() { return gSupport + "/session.lock"; }

// The lock itself ends with the process, however it ends; the file stays behind when it did not end well.
// Returns whether the last session left one.
bool takeSessionLock() {
    std::error_code code;
    const bool left = fs::exists(lockPath(), code);
    gLockFile = open(lockPath().c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (gLockFile < 0 || flock(gLockFile, LOCK_EX | LOCK_NB) == 0) return left;
    gOtherSession = errno == EWOULDBLOCK;
    close(gLockFile);
    gLockFile = -1;
    return false;
}

void openLog() {
    std::error_code code;
    fs::create_directories(gSupport + "/Logs", code);
    // Beside another session the log goes on: its last lines belong to the other's crash report.
    if (!gOtherSession) fs::rename(diag::logPath(), gSupport + "/Logs/korvantis.prev.log", code);
    gLogFile = open(diag::logPath().c_str(), O_RDWR | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
}

}  // namespace

void diag::log(const char* format, ...) {
    char text[4096];
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);

    const std::string line = localTime("%H:%M:%S ") + text + "\n";
    const std::lock_guard lock(gLogMutex);
    std::fputs(line.c_str(), stderr);
    if (gLogFile >= 0 && write(gLogFile, line.data(), line.size()) < 0) gLogFile = -1;  // the disk is full
}

void diag::init(const std::string& supportDir) {
    gSupport = supportDir;
    std::error_code code;
    fs::create_directories(supportDir + "/Crashes", code);
    const bool badEnd = takeSessionLock();
    openLog();
    setCrashHeader(std::string(kProgramName) + " " + kVersion + "\n" + describeSystem());
    installCrashHandler(supportDir + "/Crashes/crash-" + localTime("%Y%m%d-%H%M%S-") + std::to_string(getpid()) + ".txt",
                        gLogFile);
    log("%s %s, %s", kProgramName, kVersion, describeSystem().c_str());
    if (badEnd) log("the last session did not end normally");
    if (std::getenv("KORVANTIS_CRASH_TEST")) raise(SIGSEGV);  // to try the reports
}

void diag::cleanExit() {
    if (gLockFile < 0) return;
    std::error_code code;
    fs::remove(lockPath(), code);
    close(gLockFile);
    gLockFile = -1;
}

bool diag::otherSessionRunning() { return gOtherSession; }

std::string diag::supportDir() { return gSupport; }

std::string diag::logPath() { return gSupport + "/Logs/korvantis.log"; }

std::vector<std::string> diag::pendingCrashReports() {
    std::vector<std::pair<fs::file_time_type, std::string>> reports;
    std::error_code code;
    for (fs::directory_iterator entry(gSupport + "/Crashes", code), end; !code && entry != end; entry.increment(code)) {
        std::error_code gone;
        if (entry->is_regular_file(gone)) reports.emplace_back(entry->last_write_time(gone), entry->path().string());
    }
    std::sort(reports.rbegin(), reports.rend());
    std::vector<std::string> paths;
    for (auto& report : reports) paths.push_back(std::move(report.second));
    return paths;
}

void diag::retireCrashReport(const std::string& path) {
    const fs::path handled = fs::path(path).parent_path() / "Handled";
    std::error_code code;
    fs::create_directories(handled, code);
    fs::rename(path, handled / fs::path(path).filename(), code);
}
