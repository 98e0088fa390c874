#include "selftest/self_test.h"

#include <epoxy/gl.h>
// After epoxy, or GLFW would bring the system's OpenGL header.
#include <GLFW/glfw3.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <thread>

#include "selftest/self_test_run.h"
#include "services/clock.h"
#include "services/diag.h"

namespace fs = std::filesystem;

namespace {

constexpr double kUsualStall = 300;  // s without progress after which an automatic run ends
constexpr int kStuck = 4;            // its exit code

std::mutex gStageMutex;
std::string gStage = "starting";
std::atomic<double> gLastProgress = 0;  // s

double longestStall() {
    const char* text = std::getenv("KORVANTIS_SELFTEST_STALL");
    const double seconds = text ? std::atof(text) : 0;
    return seconds > 0 ? seconds : kUsualStall;
}

void watch() {
    const double stall = longestStall();
    while (clockMs() / 1000 - gLastProgress <= stall) std::this_thread::sleep_for(std::chrono::seconds(5));
    const std::lock_guard lock(gStageMutex);
    diag::log("self-test STUCK for %.0f s at: %s", stall, gStage.c_str());
    std::fflush(stdout);
    std::fflush(stderr);
    std::_Exit(kStuck);
}

// A name with everything that breaks careless programs. Nobody can foresee it, and no two runs share one.
std::string makeWorkDir() {
    std::error_code code;
    fs::path folder = fs::temp_directory_path(code);
    if (code) folder = "/tmp";
    std::string name = (folder / ("Korvantis self-test Ünïcødé 地図 " + stamp("%H%M%S") + "-XXXXXX")).string();
    return mkdtemp(name.data()) ? name : "";
}

}  // namespace

const char* resultWord(Result result) { return result == Result::Pass ? "PASS" : result == Result::Warn ? "WARN" : "FAIL"; }

void noteStage(const std::string& stage) {
    const std::lock_guard lock(gStageMutex);
    gStage = stage;
    gLastProgress = clockMs() / 1000;
}

std::string stamp(const char* format) { return localTime(format); }

double clockMs() {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

unsigned takeGlError() {
    constexpr int kMost = 100;  // a lost context reports errors for ever
    const unsigned first = glGetError();
    for (int i = 0; i < kMost && glGetError() != GL_NO_ERROR;) ++i;
    return first;
}

void startSelfTestWatchdog() {
    noteStage("starting");
    std::thread(watch).detach();
}

int runSelfTest(GLFWwindow* window, Renderer& renderer, const AppContext& app, const std::string& root,
                const SelfTestOptions& options) {
    return SelfTest(window, renderer, app, root, options).run();
}

void SelfTest::add(const std::string& group, const std::string& name, Result result, const std::string& detail, double ms) {
    checks.push_back({group, name, detail, result, ms});
    noteStage("after " + group + " / " + name);
    diag::log("self-test [%s] %s / %s: %s", resultWord(result), group.c_str(), name.c_str(), detail.c_str());
}

bool SelfTest::closed() const { return glfwWindowShouldClose(window); }

int SelfTest::count(Result result) const { return int(std::ranges::count(checks, result, &Check::result)); }

int SelfTest::run() {
    diag::log("self-test starting%s", options.autoRun ? " (automatic)" : "");
    glfwSwapInterval(0);  // frame times measure drawing, not the display
    workDir = makeWorkDir();
    std::error_code ignored;
    if (!workDir.empty()) fs::create_directories(workDir + "/shots", ignored);
    progress("Starting");
    checkGraphics();
    checkSystem();
    if (workDir.empty()) add("Files", "Make a temporary folder", Result::Fail, "the system's temporary folder cannot be written");

    using Stage = void (SelfTest::*)();
    for (const Stage stage : {&SelfTest::checkFolders, &SelfTest::buildTown, &SelfTest::checkLooks, &SelfTest::checkSaveOpen,
                              &SelfTest::checkBlueprint, &SelfTest::checkEditor, &SelfTest::checkExports,
                              &SelfTest::checkReadBack, &SelfTest::checkModels})
        if (!closed() && !workDir.empty()) (this->*stage)();
    if (closed() && options.autoRun)
        add("System", "Run every check", Result::Fail, "the window was closed before all checks had run");

    const int failed = count(Result::Fail);
    std::string error;
    bool reported = true;
    if (options.autoRun) {
        reported = writeReport(&error);
        std::printf("%s\nreport: %s\n", reportText().c_str(), reported ? reportPath.c_str() : error.c_str());
    } else if (closed()) {
        if (!writeReport(&error)) diag::log("self-test report NOT written: %s", error.c_str());
    } else {
        summary();
    }

    for (const Shot& shot : shots) glDeleteTextures(1, &shot.texture);
    renderer.forget(townGeometry);
    townGeometry.releaseGpu();
    if (!workDir.empty()) fs::remove_all(workDir, ignored);
    diag::log("self-test done: %d failed", failed);
    return failed > 0 || !reported;
}
