// The part of `diag` that knows the machine: its processor, memory, graphics card and monitors.

#include <epoxy/gl.h>
// After epoxy, or GLFW would bring the system's OpenGL header.
#include <GLFW/glfw3.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cstdio>
#include <mutex>
#include <sstream>
#include <thread>

#include "services/crash_handler.h"
#include "services/diag.h"
#include "services/files.h"
#include "services/version.h"

namespace {

std::mutex gMutex;
diag::Gpu gGpu;
std::vector<std::string> gMonitors;

// The value of the first line "key = value", also with ':' and in quotes, as the system's own text files have them.
std::string valueOf(const std::string& file, const std::string& key) {
    std::string text;
    readFile(file, text);
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        const size_t from = line.find_first_not_of("=: \t\"", key.size());
        if (!line.starts_with(key) || from == key.size() || from == std::string::npos) continue;
        return line.substr(from, line.find_last_not_of('"') + 1 - from);
    }
    return "?";
}

diag::SystemInfo readMachine() {
    diag::SystemInfo info;
    info.name = valueOf("/etc/os-release", "NAME");
    info.version = valueOf("/etc/os-release", "VERSION");
    utsname machine;
    info.architecture = uname(&machine) == 0 ? machine.machine : "?";
    info.processor = valueOf("/proc/cpuinfo", "model name");
    info.threads = int(std::thread::hardware_concurrency());
    info.memoryGb = double(sysconf(_SC_PHYS_PAGES)) * double(sysconf(_SC_PAGE_SIZE)) / (1 << 30);
    return info;
}

std::string glText(GLenum name) {
    const GLubyte* text = glGetString(name);
    return text ? reinterpret_cast<const char*>(text) : "?";
}

std::string monitorText(GLFWmonitor* monitor, bool primary) {
    const GLFWvidmode* mode = glfwGetVideoMode(monitor);
    float scale = 1;
    glfwGetMonitorContentScale(monitor, &scale, nullptr);
    char text[96];
    std::snprintf(text, sizeof text, "%dx%d @ %d Hz, scale %.2f%s", mode ? mode->width : 0, mode ? mode->height : 0,
                  mode ? mode->refreshRate : 0, scale, primary ? " (primary)" : "");
    return text;
}

}  // namespace

void diag::readGraphics() {
    Gpu gpu = {glText(GL_VENDOR), glText(GL_RENDERER), glText(GL_VERSION), glText(GL_SHADING_LANGUAGE_VERSION)};
    glGetIntegerv(GL_MAJOR_VERSION, &gpu.major);
    glGetIntegerv(GL_MINOR_VERSION, &gpu.minor);
    std::vector<std::string> monitors;
    int count = 0;
    GLFWmonitor** list = glfwGetMonitors(&count);
    for (int i = 0; i < count; ++i) monitors.push_back(monitorText(list[i], i == 0));
    {
        const std::lock_guard lock(gMutex);
        gGpu = gpu;
        gMonitors = monitors;
    }
    setCrashHeader(std::string(kProgramName) + " " + kVersion + "\n" + describeSystem() + "\ngraphics: " + gpu.renderer +
                   " | OpenGL " + gpu.version);
}

diag::Gpu diag::gpu() {
    const std::lock_guard lock(gMutex);
    return gGpu;
}

diag::SystemInfo diag::systemInfo() {
    static const SystemInfo machine = readMachine();
    SystemInfo info = machine;
    const std::lock_guard lock(gMutex);
    info.monitors = gMonitors;
    return info;
}

std::string diag::describeSystem() {
    const SystemInfo info = systemInfo();
    char text[512];
    std::snprintf(text, sizeof text, "%s %s (%s), %s, %d threads, %.1f GB RAM", info.name.c_str(), info.version.c_str(),
                  info.architecture.c_str(), info.processor.c_str(), info.threads, info.memoryGb);
    std::string all = text;
    for (const std::string& monitor : info.monitors) all += "\ndisplay: " + monitor;
    return all;
}
