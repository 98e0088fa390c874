#include "services/telemetry.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>
#include <nlohmann/json.hpp>
#include <numeric>
#include <random>

#include "services/background.h"
#include "services/clock.h"
#include "services/diag.h"
#include "services/files.h"
#include "services/http.h"
#include "services/settings.h"
#include "services/shown_text.h"
#include "services/version.h"

using nlohmann::json;

namespace {

constexpr size_t kQueuedSessions = 50;  // of a computer that is never online
constexpr int kSlowestFrame = 250;      // ms; slower ones count as this

struct State {
    std::mutex mutex;
    std::string service;  // empty = telemetry has not started
    bool statistics = false, crashReports = false;
    std::string queueFile;
    json queue = json::array();  // earlier sessions that did not reach the service yet
    std::string session;         // lets the service drop what arrives twice
    double started = 0;
    std::map<std::string, int> counts;
    std::array<int, kSlowestFrame + 1> frames = {};  // how many took so many ms
    telemetry::Update latest;
};

// Never destroyed: a sender may outlive main.
State& state() {
    static State* const one = new State;
    return *one;
}

std::string text(const json& value, int indent = -1) { return value.dump(indent, ' ', false, json::error_handler_t::replace); }

std::string randomId() {
    std::random_device random;
    char id[17];
    std::snprintf(id, sizeof id, "%08x%08x", random(), random());
    return id;
}

// The time in ms that a share of the frames kept.
int frameTime(const State& s, double share) {
    const int all = std::accumulate(s.frames.begin(), s.frames.end(), 0);
    int ms = 0;
    for (int passed = s.frames[0]; ms < kSlowestFrame && passed < share * all; passed += s.frames[ms]) ++ms;
    return ms;
}

// This run, as the service gets it.
json sessionRecord(const State& s) {
    const diag::SystemInfo system = diag::systemInfo();
    const diag::Gpu gpu = diag::gpu();
    return {
        {"session", s.session},
        {"version", kVersion},
        {"minutes", std::max(0, int((nowSeconds() - s.started) / 60))},
        {"system",
         {{"name", system.name},
          {"version", system.version},
          {"architecture", system.architecture},
          {"processor", system.processor},
          {"threads", system.threads},
          {"memoryGb", int(system.memoryGb + 0.5)},
          {"displays", system.monitors}}},
        {"graphics", {{"vendor", gpu.vendor}, {"renderer", gpu.renderer}, {"version", gpu.version}}},
        {"counts", s.counts},
        {"frameMs", {{"median", frameTime(s, 0.5)}, {"slow", frameTime(s, 0.95)}}},
    };
}

json upload(const json& sessions) { return {{"sessions", sessions}}; }

void loadQueue(State& s) {
    std::string saved;
    if (!readFile(s.queueFile, saved)) return;
    const json queue = json::parse(saved, nullptr, false);
    if (queue.is_array()) s.queue = queue;
}

void saveQueue(State& s) {
    while (s.queue.size() > kQueuedSessions) s.queue.erase(0);
    replaceFile(s.queueFile, text(s.queue));
}

void askForUpdate(const std::string& service) {
    const HttpResult answer = httpGet(service + "/v1/latest?version=" + kVersion + "&os=linux");
    const json latest = answer.ok() ? json::parse(answer.body, nullptr, false) : json();
    if (!latest.is_object()) return;
    const auto member = [&](const char* key) {
        const auto found = latest.find(key);
        return found != latest.end() && found->is_string() ? found->get<std::string>() : std::string();
    };
    telemetry::Update update = {member("version"), member("url"), member("notes")};
    // The start screen opens this address: a web page, nothing else.
    if (!update.url.starts_with("https://") && !update.url.starts_with("http://")) update.url.clear();
    const std::lock_guard lock(state().mutex);
    state().latest = update;
}

void sendQueue(const std::string& service) {
    State& s = state();
    json sessions;
    {
        const std::lock_guard lock(s.mutex);
        sessions = s.queue;
    }
    if (sessions.empty() || !httpPostJson(service + "/v1/events", text(upload(sessions))).ok()) return;
    const std::lock_guard lock(s.mutex);
    s.queue.erase(s.queue.begin(), s.queue.begin() + long(sessions.size()));  // `flush` may have added one behind them
    saveQueue(s);
}

}  // namespace

void telemetry::start(const Settings& settings, const std::string& supportDir) {
    for (const char* quiet : {"KORVANTIS_HIDDEN", "KORVANTIS_SCRIPT", "KORVANTIS_NO_DIALOGS"})
        if (std::getenv(quiet)) return;
    const char* address = std::getenv("KORVANTIS_API");
    std::string service = address ? address : settings.service;
    while (service.ends_with('/')) service.pop_back();
    if (service.empty()) return;

    State& s = state();
    {
        const std::lock_guard lock(s.mutex);
        s.service = service;
        s.statistics = settings.usageStatistics;
        s.crashReports = settings.crashReports;
        s.queueFile = supportDir + "/telemetry-queue.json";
        s.session = randomId();
        s.started = nowSeconds();
        loadQueue(s);
    }
    startThread([service, statistics = settings.usageStatistics, updates = settings.updateCheck] {
        if (updates) askForUpdate(service);
        if (statistics) sendQueue(service);
    });
}

std::string telemetry::service() {
    const std::lock_guard lock(state().mutex);
    return state().service;
}

void telemetry::count(const std::string& name, int n) {
    State& s = state();
    const std::lock_guard lock(s.mutex);
    if (s.statistics) s.counts[name] += n;
}

void telemetry::frame(double seconds) {
    State& s = state();
    const std::lock_guard lock(s.mutex);
    if (s.statistics) ++s.frames[std::clamp(int(seconds * 1000), 0, kSlowestFrame)];
}

std::string telemetry::pendingPreview() {
    State& s = state();
    const std::lock_guard lock(s.mutex);
    if (!s.statistics) return "{}";
    json sessions = s.queue;
    sessions.push_back(sessionRecord(s));
    return text(upload(sessions), 2);
}

void telemetry::flush() {
    State& s = state();
    const std::lock_guard lock(s.mutex);
    if (!s.statistics) return;
    s.queue.push_back(sessionRecord(s));
    saveQueue(s);
    s.statistics = false;  // the session is closed
}

telemetry::Update telemetry::latestVersion() {
    const std::lock_guard lock(state().mutex);
    return state().latest;
}

bool telemetry::newerThanThis(const std::string& version) {
    const auto numbers = [](const char* text) {
        std::array<int, 3> parts = {};
        std::sscanf(text, "%d.%d.%d", &parts[0], &parts[1], &parts[2]);
        return parts;
    };
    return numbers(version.c_str()) > numbers(kVersion);
}

void telemetry::sendCrashReport(const std::string& path, std::function<void(bool)> done) {
    std::string service, report;
    {
        const std::lock_guard lock(state().mutex);
        if (state().crashReports) service = state().service;
    }
    if (service.empty() || !readFile(path, report)) {
        if (done) done(false);
        return;
    }
    const bool started = startThread([=] {
        const json crash = {{"version", kVersion}, {"report", withoutFileNames(report, AfterPath::Cut)}};
        const bool arrived = httpPostJson(service + "/v1/crash", text(crash)).ok();
        if (done) done(arrived);
    });
    if (!started && done) done(false);
}
