#include "services/telemetry.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <nlohmann/json.hpp>

#include "services/app_context.h"
#include "services/files.h"
#include "support/http_server.h"
#include "support/wait_until.h"

using nlohmann::json;

namespace {

const std::string kAskUpdate = "GET /v1/latest?version=0.9.0&os=linux";

std::string support() { return AppPaths::detect("").support; }

// Telemetry lasts as long as the program, so every case is a program of its own that ends with code 0 when all is well.
template <class Case>
void inOwnProcess(Case run) {
    testing::FLAGS_gtest_death_test_style = "fast";
    EXPECT_EXIT((run(), std::_Exit(testing::Test::HasFailure())), testing::ExitedWithCode(0), "");
}

Settings onlineSettings(const HttpServer& server) {
    Settings settings;
    settings.service = server.address() + "/";
    return settings;
}

}  // namespace

TEST(Telemetry, TellsTheServiceWhatThePreviousRunCounted) {
    std::filesystem::remove(support() + "/telemetry-queue.json");
    inOwnProcess([] {
        HttpServer offline;
        telemetry::start(onlineSettings(offline), support());
        telemetry::count("tool.roads", 2);
        telemetry::count("tool.roads");
        telemetry::frame(0.016);
        const json preview = json::parse(telemetry::pendingPreview());
        EXPECT_EQ(3, preview["sessions"][0]["counts"]["tool.roads"]);
        EXPECT_EQ(16, preview["sessions"][0]["frameMs"]["median"]);
        telemetry::flush();
    });
    inOwnProcess([] {
        HttpServer server("POST /v1/events", "{}");
        telemetry::start(onlineSettings(server), support());
        ASSERT_TRUE(waitUntil([&] { return server.requests().size() == 2; }));
        const json sent = json::parse(server.requests()[1].body);
        EXPECT_EQ(1, sent["sessions"].size());
        EXPECT_EQ(3, sent["sessions"][0]["counts"]["tool.roads"]);
        EXPECT_TRUE(waitUntil([] {
            std::string queue;
            return readFile(support() + "/telemetry-queue.json", queue) && queue == "[]";
        }));
    });
}

TEST(Telemetry, LearnsOfANewerVersionAndTakesOnlyWebAddresses) {
    const struct {
        const char *url, *kept;
    } cases[] = {{"https://example.org/get", "https://example.org/get"}, {"file:///etc/passwd", ""}};
    for (const auto& c : cases) {
        inOwnProcess([&] {
            HttpServer server(kAskUpdate, json{{"version", "0.10.0"}, {"url", c.url}, {"notes", 7}}.dump());
            telemetry::start(onlineSettings(server), support());
            ASSERT_TRUE(waitUntil([] { return !telemetry::latestVersion().version.empty(); }));
            EXPECT_TRUE(telemetry::newerThanThis(telemetry::latestVersion().version));
            EXPECT_EQ(c.kept, telemetry::latestVersion().url);
        });
    }
}

TEST(Telemetry, ComparesVersionsByNumber) {
    const struct {
        const char* version;
        bool newer;
    } cases[] = {
        {"0.9.0", false}, {"0.9.1", true}, {"0.10.0", true}, {"0.8.12", false}, {"1.0", true}, {"", false}, {"soon", false},
    };
    for (const auto& c : cases) EXPECT_EQ(c.newer, telemetry::newerThanThis(c.version)) << c.version;
}

TEST(Telemetry, SendsCrashReportsWithoutAnyPath) {
    inOwnProcess([] {
        HttpServer server("POST /v1/crash", "");
        Settings settings = onlineSettings(server);
        settings.updateCheck = settings.usageStatistics = false;  // only the crash report asks the server
        telemetry::start(settings, support());
        const std::string report = support() + "/report.txt";
        replaceFile(report,
                    "signal: SIGSEGV\n/home/ann/My tools/korvantis(drawRoad+0x12) [0x55]\n"
                    "12:00:01 opened /home/ann/Secret town.json\n12:00:02 opened ../Secret town.json\n12:00:03 60 km/h\n");
        std::atomic<int> arrived = -1;
        telemetry::sendCrashReport(report, [&](bool ok) { arrived = ok; });
        std::filesystem::remove(report);  // the caller may move it at once
        ASSERT_TRUE(waitUntil([&] { return arrived >= 0; }));
        EXPECT_EQ(1, arrived);
        EXPECT_EQ(
            "signal: SIGSEGV\nkorvantis(drawRoad+0x12) [0x55]\n12:00:01 opened (path)\n12:00:02 opened (path)\n12:00:03 60 "
            "km/h\n",
            json::parse(server.requests().at(0).body)["report"]);
    });
}

TEST(Telemetry, ConnectsToNothingWithoutAnAddressOrInQuietRuns) {
    const char* quiet[] = {"", "KORVANTIS_HIDDEN", "KORVANTIS_SCRIPT", "KORVANTIS_NO_DIALOGS"};
    for (const std::string variable : quiet) {
        inOwnProcess([&] {
            setenv("PATH", support().c_str(), 1);  // starting curl would fail, and a crash report would say so
            HttpServer server;
            Settings settings;
            if (!variable.empty()) {
                settings = onlineSettings(server);
                setenv(variable.c_str(), "1", 1);
            }
            telemetry::start(settings, support());
            telemetry::count("tool.roads");
            EXPECT_EQ("{}", telemetry::pendingPreview());
            telemetry::flush();
            bool heard = false;
            replaceFile(support() + "/report.txt", "crash");
            telemetry::sendCrashReport(support() + "/report.txt", [&](bool sent) { heard = !sent; });
            EXPECT_TRUE(heard);  // at once: no thread was started
            EXPECT_TRUE(server.requests().empty());
        });
    }
}
