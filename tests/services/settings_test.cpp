#include "services/settings.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "services/app_context.h"
#include "services/files.h"

namespace fs = std::filesystem;

namespace {

std::string settingsFile() { return AppPaths::detect("").support + "/settings.json"; }

Settings loaded(const std::string& text) {
    replaceFile(settingsFile(), text);
    Settings settings;
    settings.load(settingsFile());
    return settings;
}

}  // namespace

TEST(Settings, ComeBackAsTheyWere) {
    Settings settings;
    settings.darkMode = false;
    settings.fog = 2.5f;
    settings.simulator = "esmini";
    settings.windowX = -1200;  // a monitor to the left
    settings.touchRecent("/maps/Größe \"1\".json", false);
    ASSERT_TRUE(settings.save(settingsFile()));

    Settings again;
    again.load(settingsFile());
    EXPECT_FALSE(again.darkMode);
    EXPECT_EQ(2.5f, again.fog);
    EXPECT_EQ("esmini", again.simulator);
    EXPECT_EQ(-1200, again.windowX);
    ASSERT_EQ(1, again.recent.size());
    EXPECT_EQ(settings.recent[0].path, again.recent[0].path);
    EXPECT_EQ(settings.recent[0].time, again.recent[0].time);
}

TEST(Settings, KeepADamagedFileAside) {
    for (const std::string damaged : {"{\"darkMode\": fal", "[1, 2]", "{\"darkMode\": \"no\"}", "{\"recent\": [3]}"}) {
        EXPECT_TRUE(loaded(damaged).darkMode) << damaged;
        std::string aside;
        EXPECT_TRUE(readFile(AppPaths::detect("").support + "/settings.damaged.json", aside));
        EXPECT_EQ(damaged, aside);
        EXPECT_FALSE(fs::exists(settingsFile()));
    }
}

TEST(Settings, KeepValuesInTheirRanges) {
    const Settings settings = loaded(
        R"({"uiScale": 50, "sunElevation": -3, "somethingNew": 1, "recent": [{"path": "", "project": false, "time": 0}]})");
    EXPECT_TRUE(settings.recent.empty());
    EXPECT_EQ(2, settings.uiScale);
    EXPECT_EQ(3, settings.sunElevation);
    EXPECT_EQ(1, settings.fog);
}

TEST(Settings, ListRecentWorkNewestFirstAndOnce) {
    Settings settings;
    for (int i = 0; i < 30; ++i) settings.touchRecent(std::to_string(i), false);
    settings.touchRecent("20", true);
    ASSERT_EQ(24, settings.recent.size());
    EXPECT_EQ("20", settings.recent[0].path);
    EXPECT_TRUE(settings.recent[0].project);
    EXPECT_EQ("29", settings.recent[1].path);
    EXPECT_EQ("6", settings.recent.back().path);
    settings.forgetRecent("29");
    EXPECT_EQ("28", settings.recent[1].path);
}
