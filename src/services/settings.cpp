#include "services/settings.h"

#include <algorithm>
#include <filesystem>
#include <nlohmann/json.hpp>

#include "services/clock.h"
#include "services/diag.h"
#include "services/files.h"

using nlohmann::json;

namespace {

constexpr size_t kRecentItems = 24;

struct Range {
    float low, high;
};

// Every key of the file, with its member: the one list that reading and writing share.
template <class S, class Field>
void eachField(S& settings, Field field) {
    field("darkMode", settings.darkMode);
    field("blueprintDark", settings.blueprintDark);
    field("uiScale", settings.uiScale, Range{kSmallestUiScale, kLargestUiScale});
    field("colourSafe", settings.colourSafe);
    field("keyboardNav", settings.keyboardNav);
    field("shadows", settings.shadows);
    field("grid", settings.grid);
    field("showProps", settings.showProps);
    field("linework", settings.linework);
    field("fog", settings.fog, Range{0, 4});
    field("sunAzimuth", settings.sunAzimuth, Range{0, 360});
    field("sunElevation", settings.sunElevation, Range{3, 89});
    field("autosave", settings.autosave);
    field("allowUnverifiedAssets", settings.allowUnverifiedAssets);
    field("tourOffered", settings.tourOffered);
    field("simulator", settings.simulator);
    field("esmini", settings.esmini);
    field("recent", settings.recent);
    field("windowX", settings.windowX);
    field("windowY", settings.windowY);
    field("windowWidth", settings.windowWidth);
    field("windowHeight", settings.windowHeight);
    field("service", settings.service);
    field("usageStatistics", settings.usageStatistics);
    field("crashReports", settings.crashReports);
    field("updateCheck", settings.updateCheck);
}

struct Reader {
    const json& file;

    template <class T>
    void operator()(const char* key, T& value) const {
        if (const auto found = file.find(key); found != file.end()) found->get_to(value);
    }
    void operator()(const char* key, float& value, Range range) const {
        (*this)(key, value);
        value = std::clamp(value, range.low, range.high);
    }
};

struct Writer {
    json& file;

    template <class T>
    void operator()(const char* key, const T& value) const {
        file[key] = value;
    }
    void operator()(const char* key, float value, Range) const { file[key] = value; }
};

Settings parse(const std::string& text) {
    const json file = json::parse(text);
    if (!file.is_object()) throw std::runtime_error("not a JSON object");
    Settings settings;
    eachField(settings, Reader{file});
    settings.forgetRecent("");  // typed by hand; a menu item without a name ends the program
    if (settings.recent.size() > kRecentItems) settings.recent.resize(kRecentItems);
    return settings;
}

}  // namespace

NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(RecentItem, path, project, time)

void Settings::load(const std::string& file) {
    *this = {};
    std::string text;
    if (!readFile(file, text)) return;
    try {
        *this = parse(text);
    } catch (const std::exception&) {
        std::filesystem::path aside = file;
        aside.replace_extension(".damaged.json");
        std::error_code code;
        std::filesystem::rename(file, aside, code);
        diag::log("settings: damaged; starting with the defaults, the old file is kept beside it");  // its text may name maps
    }
}

bool Settings::save(const std::string& file) const {
    json out;
    eachField(*this, Writer{out});
    std::string error;
    const bool saved = replaceFile(file, out.dump(1, ' ', false, json::error_handler_t::replace) + "\n", &error, false);
    if (!saved) diag::log("settings: %s", error.c_str());
    return saved;
}

void Settings::touchRecent(const std::string& path, bool project) {
    forgetRecent(path);
    recent.insert(recent.begin(), {path, project, nowSeconds()});
    if (recent.size() > kRecentItems) recent.resize(kRecentItems);
}

void Settings::forgetRecent(const std::string& path) {
    std::erase_if(recent, [&](const RecentItem& item) { return item.path == path; });
}
