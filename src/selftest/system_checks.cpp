// The computer: its graphics driver, its size, and whether the program can write where it must.

#include <epoxy/gl.h>
// After epoxy, or GLFW would bring the system's OpenGL header.
#include <GLFW/glfw3.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "model/text.h"
#include "selftest/self_test_run.h"
#include "services/diag.h"

namespace fs = std::filesystem;

namespace {

constexpr double kLeastMemory = 3.5;  // GB

bool drawnByProcessor(const diag::Gpu& gpu) {
    const std::string name = lowerCase(gpu.renderer + " " + gpu.vendor);
    const auto named = [&](const char* word) { return name.find(word) != std::string::npos; };
    return named("llvmpipe") || named("softpipe") || named("swiftshader") || named("gdi generic") || named("basic render");
}

bool writesAndReads(const fs::path& folder) {
    const std::string text = "Korvantis ✓";
    std::error_code ignored;
    fs::create_directories(folder, ignored);
    const fs::path path = folder / "korvantis-self-test.tmp";
    std::ofstream out(path, std::ios::binary);
    out << text;
    out.close();
    std::ifstream in(path, std::ios::binary);
    const std::string back{std::istreambuf_iterator<char>(in), {}};
    fs::remove(path, ignored);
    return out.good() && back == text;
}

}  // namespace

void SelfTest::checkGraphics() {
    const diag::Gpu gpu = diag::gpu();
    std::string detail = gpu.vendor + " · " + gpu.renderer + " · OpenGL " + gpu.version;
    const bool software = drawnByProcessor(gpu), enough = gpu.major > 4 || (gpu.major == 4 && gpu.minor >= 1);
    if (software) detail += " (software rendering: slow; install the graphics driver)";
    add("Graphics", "OpenGL 4.1 driver", !enough ? Result::Fail : software ? Result::Warn : Result::Pass, detail);
}

void SelfTest::checkSystem() {
    const diag::SystemInfo info = diag::systemInfo();
    const std::string described = diag::describeSystem();
    const bool small = info.memoryGb > 0 && info.memoryGb < kLeastMemory;
    add("System", "Computer", small ? Result::Warn : Result::Pass, described.substr(0, described.find('\n')));

    std::string displays;
    for (const std::string& monitor : info.monitors) displays += (displays.empty() ? "" : "; ") + monitor;
    int width = 0, height = 0, pixelWidth = 0, pixelHeight = 0;
    float scale = 1, scaleY = 1;
    char text[120];
    glfwGetWindowSize(window, &width, &height);
    glfwGetFramebufferSize(window, &pixelWidth, &pixelHeight);
    glfwGetWindowContentScale(window, &scale, &scaleY);
    std::snprintf(text, sizeof text, "; this window %dx%d (pixels %dx%d), scale %.2f", width, height, pixelWidth, pixelHeight,
                  scale > 0 ? scale : 1);
    add("System", "Displays", Result::Pass, (displays.empty() ? "(not reported)" : displays) + text);
}

void SelfTest::checkFolders() {
    const struct {
        const char* name;
        const std::string& folder;
    } folders[] = {{"Write to the documents folder", app.paths.documents},
                   {"Write to the app data folder", app.paths.support},
                   {"Write to a folder with spaces and accents", workDir}};
    for (const auto& [name, folder] : folders) {
        const double start = clockMs();
        const bool works = writesAndReads(folder);
        add("Files", name, works ? Result::Pass : Result::Fail, folder, clockMs() - start);
    }
}
