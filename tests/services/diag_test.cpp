#include "services/diag.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <stdexcept>

#include "services/files.h"

namespace fs = std::filesystem;

namespace {

std::string support() {
    const std::string folder = std::string(std::getenv("KORVANTIS_HOME")) + "/diag";
    fs::create_directories(folder);
    return folder;
}

std::string contents(const std::string& file) {
    std::string text;
    readFile(file, text);
    return text;
}

}  // namespace

TEST(Diag, ACrashLeavesAReportForTheNextRun) {
    const struct {
        void (*crash)();
        int signal;
        const char* says;
    } cases[] = {
        {[] { std::raise(SIGSEGV); }, SIGSEGV, "signal: SIGSEGV"},
        {[] { throw std::runtime_error("out of lanes"); }, SIGABRT, "unhandled exception: out of lanes"},
    };
    testing::FLAGS_gtest_death_test_style = "fast";
    for (const auto& c : cases) {
        fs::remove_all(support());
        const auto run = [&]() noexcept {
            diag::init(support());
            diag::log("drawing road %d", 7);
            c.crash();
        };
        EXPECT_EXIT(run(), testing::KilledBySignal(c.signal), "What happened is written in");

        const auto next = [] {
            diag::init(support());
            const auto reports = diag::pendingCrashReports();
            if (reports.size() != 1) std::_Exit(1);
            diag::retireCrashReport(reports[0]);
            diag::cleanExit();
            std::_Exit(diag::pendingCrashReports().empty() ? 0 : 2);
        };
        const std::string report = contents(fs::directory_iterator(support() + "/Crashes")->path());
        for (const char* part : {"Korvantis 0.9.0", "backtrace:", "drawing road 7", c.says})
            EXPECT_NE(std::string::npos, report.find(part)) << part << " in\n" << report;
        EXPECT_EXIT(next(), testing::ExitedWithCode(0), "the last session did not end normally");
        EXPECT_NE(std::string::npos, contents(support() + "/Logs/korvantis.prev.log").find("drawing road 7"));
        EXPECT_FALSE(fs::exists(support() + "/session.lock"));
    }
}

TEST(Diag, ASecondWindowKnowsOfTheFirst) {
    fs::remove_all(support());
    const auto first = [] {
        diag::init(support());
        const pid_t second = fork();
        if (second == 0) {
            diag::init(support());
            const bool known = diag::otherSessionRunning();
            diag::cleanExit();
            std::_Exit(known ? 0 : 1);
        }
        int status = 1;
        waitpid(second, &status, 0);
        const bool kept = fs::exists(support() + "/session.lock");
        diag::cleanExit();
        std::_Exit(status == 0 && kept ? 0 : 1);
    };
    EXPECT_EXIT(first(), testing::ExitedWithCode(0), "");
}
