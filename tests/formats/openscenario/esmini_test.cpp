#include "formats/openscenario/esmini.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "services/files.h"
#include "services/process.h"

namespace {

namespace fs = std::filesystem;
using Lines = std::vector<std::string>;

// A player that does what the test says.
struct Esmini : testing::Test {
    const fs::path folder = fs::path(testing::TempDir()) / "korvantis esmini's test";
    const std::string program = (folder / "bin" / "esmini").string();

    void install(const std::string& script) const {
        fs::create_directories(folder / "bin");
        ASSERT_TRUE(replaceFile(program, "#!/bin/sh\n" + script + "\n"));
        fs::permissions(program, fs::perms::owner_all);
    }
    ~Esmini() override { fs::remove_all(folder); }
};

}  // namespace

TEST_F(Esmini, ComesFromTheFolderOfTheSettingOrThePath) {
    const std::string path = std::getenv("PATH");
    setenv("PATH", "/nowhere", 1);
    EXPECT_EQ("", findEsmini(folder.string()));
    install("true");
    EXPECT_EQ(program, findEsmini(folder.string()));
    EXPECT_EQ("", findEsmini(""));
    setenv("PATH", (folder / "bin").c_str(), 1);
    EXPECT_EQ("esmini", findEsmini("/nowhere"));
    setenv("PATH", path.c_str(), 1);
}

TEST_F(Esmini, ReportsWhatTheRunShowed) {
    const struct {
        ProcessResult run;
        bool sound;
        int errors, warnings;
        Lines lines;
    } cases[] = {
        {{0, "[] [info] Loading /home/errors/a.xosc\n[] [error] Unsupported geo reference attr: +no_defs\n", ""}, true, 0, 0, {}},
        {{0,
          "[] [warn] Unknown userData key: korvantis:marking\n[] [warn] Traffic sign mapping file x not located\n"
          "[0.000] [warn] Stopping Init Ego TeleportAction on conflicting Lateral & Longitudinal domain(s)\n",
          ""},
         true,
         0,
         0,
         {}},
        {{0, "[1.000] [warn] Slow\n[1.050] [warn] Slow\n[2.000] Collision between Ego and Lead\n", ""},
         true,
         0,
         2,
         {"[1.000] [warn] Slow (2 times)", "[2.000] Collision between Ego and Lead"}},
        {{0, "", "ERROR: no road"}, false, 1, 0, {"ERROR: no road"}},
        {{255, "[] [info] Loading a.xosc\nno such file\n", ""},
         false,
         0,
         0,
         {"esmini ended with code 255", "[] [info] Loading a.xosc", "no such file"}},
        {{-1, "", "esmini: No such file or directory"},
         false,
         0,
         0,
         {"could not start esmini", "esmini: No such file or directory"}},
    };
    for (const auto& c : cases) {
        const EsminiReport report = esminiReport(c.run);
        SCOPED_TRACE(c.run.output);
        EXPECT_EQ(c.sound, report.sound);
        EXPECT_EQ(c.errors, report.errors);
        EXPECT_EQ(c.warnings, report.warnings);
        EXPECT_EQ(c.lines, report.lines);
    }
}

TEST_F(Esmini, GetsTheFileAsOneArgument) {
    install(R"(for last; do :; done; echo "error in $last")");
    EXPECT_EQ(Lines{"error in it's \"here\"; exit/a b.xosc"}, checkInEsmini(program, "it's \"here\"; exit/a b.xosc").lines);
}

TEST_F(Esmini, ARunningCheckCanBeStopped) {
    for (const char* script : {"exec sleep 100", "exec sleep 100 > /dev/null 2>&1"}) {
        install(script);
        const auto start = std::chrono::steady_clock::now();
        {
            const std::jthread check([&](const std::stop_token& stop) { EXPECT_FALSE(checkInEsmini(program, "", stop).sound); });
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        }
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20)) << script;
    }
}

TEST_F(Esmini, APlayerThatNeverFallsSilentIsEnded) {
    install("exec seq -f '[error] step %.0f' 1e12");
    const EsminiReport report = checkInEsmini(program, "");
    EXPECT_FALSE(report.sound);
    EXPECT_GT(200u, report.lines.size()) << "all are drawn in every picture";
}
