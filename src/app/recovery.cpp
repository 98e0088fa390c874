#include "app/recovery.h"

#include <signal.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <vector>

#include "services/app_context.h"
#include "services/diag.h"
#include "services/files.h"

namespace fs = std::filesystem;

namespace {

// In the autosave folder lies each map as "NAME.json", and beside it the path of its document in "NAME.txt".
const std::string kAutosave = "autosave", kWaiting = "waiting";

void rename(const AppContext& app, const std::string& from, const std::string& to) {
    for (const char* extension : {".json", ".txt"}) {
        std::error_code missing;
        const fs::path folder = app.paths.autosave, target = folder / (to + extension);
        fs::rename(folder / (from + extension), target, missing);
        // Another map's path must not stay there.
        if (missing) fs::remove(target, missing);
    }
}

std::vector<std::string> namesLike(const AppContext& app, const std::string& start) {
    std::vector<std::string> names;
    std::error_code failed;
    for (fs::directory_iterator entry(app.paths.autosave, failed), end; !failed && entry != end; entry.increment(failed)) {
        const std::string name = entry->path().stem().string();
        if (entry->path().extension() == ".json" && name.starts_with(start)) names.push_back(name);
    }
    return names;
}

// "autosave-1234" belongs to the process 1234. "autosave" belongs to the session that holds the support folder: to this one.
bool leftOver(const std::string& autosave) {
    if (autosave == kAutosave) return true;
    const pid_t process = std::atoi(autosave.c_str() + kAutosave.size() + 1);
    return process > 0 && kill(process, 0) != 0 && errno == ESRCH;
}

void setAside(const AppContext& app, const std::string& name) {
    rename(app, name, uniqueName(app.paths.autosave, kWaiting, ".json"));
}

void offerLatest(const AppContext& app) {
    std::string latest;
    fs::file_time_type latestTime;
    for (const std::string& name : namesLike(app, kWaiting)) {
        std::error_code failed;
        const auto time = fs::last_write_time(fs::path(app.paths.autosave) / (name + ".json"), failed);
        if (!latest.empty() && time <= latestTime) continue;
        latest = name;
        latestTime = time;
    }
    if (!latest.empty()) rename(app, latest, fs::path(app.recoveryFile()).stem().string());
}

}  // namespace

void takeOverAutosaves(AppContext& app) {
    if (diag::otherSessionRunning()) {
        app.session = "-" + std::to_string(getpid());
        return;
    }
    for (const std::string& name : namesLike(app, kAutosave))
        if (leftOver(name)) setAside(app, name);
    std::error_code failed;
    if (fs::exists(app.recoveryFile(), failed)) setAside(app, fs::path(app.recoveryFile()).stem().string());
    offerLatest(app);
}

void dropRecovery(const AppContext& app) {
    std::error_code ignored;
    fs::remove(app.recoveryFile(), ignored);
    fs::remove(app.recoveryInfo(), ignored);
    if (!fs::exists(app.recoveryFile(), ignored)) offerLatest(app);
}
