#include "app/script_runner.h"

#include <GLFW/glfw3.h>

#include <algorithm>
#include <cctype>
#include <fstream>
#include <map>
#include <sstream>
#include <vector>

#include "model/text.h"
#include "services/diag.h"
#include "services/input.h"

namespace {

const std::map<std::string, int> kKeys = {{"ctrl", GLFW_KEY_LEFT_CONTROL},
                                          {"shift", GLFW_KEY_LEFT_SHIFT},
                                          {"alt", GLFW_KEY_LEFT_ALT},
                                          {"super", GLFW_KEY_LEFT_SUPER},
                                          {"tab", GLFW_KEY_TAB},
                                          {"space", GLFW_KEY_SPACE},
                                          {"enter", GLFW_KEY_ENTER},
                                          {"escape", GLFW_KEY_ESCAPE},
                                          {"delete", GLFW_KEY_DELETE},
                                          {"backspace", GLFW_KEY_BACKSPACE},
                                          {"left", GLFW_KEY_LEFT},
                                          {"right", GLFW_KEY_RIGHT},
                                          {"up", GLFW_KEY_UP},
                                          {"down", GLFW_KEY_DOWN},
                                          {"pageup", GLFW_KEY_PAGE_UP},
                                          {"pagedown", GLFW_KEY_PAGE_DOWN},
                                          {"home", GLFW_KEY_HOME},
                                          {"end", GLFW_KEY_END}};

// The GLFW code of "z", "7", "f1" or a name of the table; -1 for anything else.
int keyCode(const std::string& key) {
    const std::string name = lowerCase(key);
    const auto named = kKeys.find(name);
    if (named != kKeys.end()) return named->second;
    if (name.size() == 1 && std::isalnum(static_cast<unsigned char>(name[0]))) return std::toupper(name[0]);
    if (name.size() == 1 && std::ispunct(static_cast<unsigned char>(name[0]))) return name[0];
    if (name.size() > 1 && name[0] == 'f' && std::all_of(name.begin() + 1, name.end(), ::isdigit)) {
        const int number = std::stoi(name.substr(1, 2));
        if (number >= 1 && number <= 12) return GLFW_KEY_F1 + number - 1;
    }
    return -1;
}

int buttonCode(const std::string& name) {
    if (name == "right") return GLFW_MOUSE_BUTTON_RIGHT;
    return name == "middle" ? GLFW_MOUSE_BUTTON_MIDDLE : GLFW_MOUSE_BUTTON_LEFT;
}

std::string trimmed(const std::string& text) {
    const auto from = text.find_first_not_of(" \t\r");
    return from == std::string::npos ? "" : text.substr(from, text.find_last_not_of(" \t\r") - from + 1);
}

}  // namespace

void ScriptRunner::load(const std::string& path) {
    active_ = true;
    std::ifstream file(path);
    if (!file) return fail("\"" + path + "\" cannot be read");
    for (std::string line; std::getline(file, line);) {
        line = trimmed(line);
        if (!line.empty() && line[0] != '#') lines_.push_back(line);
    }
}

void ScriptRunner::shootFirst(const std::string& file) {
    lines_.push_front("shot " + file);
    lines_.push_front("wait 3 frames");  // until every window has found its size
    active_ = shootsFirst_ = true;
}

void ScriptRunner::fail(const std::string& reason) {
    diag::log("script: %s", reason.c_str());
    quit_ = failed_ = true;
}

void ScriptRunner::step() {
    if (!active_ || quit_) return;
    if (resumeFrames_ > 0 && --resumeFrames_ > 0) return;
    // What was typed or clicked takes effect before the script goes on.
    if (glfwGetTime() < resumeTime_ || input::waiting()) return;
    while (!lines_.empty() && !quit_ && shot_.empty()) {
        const std::string line = lines_.front();
        lines_.pop_front();
        if (!run(line)) fail("\"" + line + "\" is not a command");
        if (input::waiting() || resumeFrames_ > 0 || glfwGetTime() < resumeTime_) return;
    }
    if (lines_.empty() && shot_.empty()) active_ = false;
}

std::string ScriptRunner::takeShot() {
    std::string file;
    std::swap(file, shot_);
    if (!file.empty()) shootsFirst_ = false;
    return file;
}

bool ScriptRunner::run(const std::string& line) {
    const auto gap = line.find(' ');
    const std::string command = line.substr(0, gap);
    const std::string rest = gap == std::string::npos ? "" : trimmed(line.substr(gap));
    if (command == "quit") return quit_ = true;
    if (command == "wait") {
        std::istringstream in(rest);
        double amount = 0;
        std::string unit;
        if (!(in >> amount)) return false;
        if (in >> unit && unit.rfind("frame", 0) == 0)
            resumeFrames_ = int(amount);
        else
            resumeTime_ = glfwGetTime() + amount;
        return true;
    }
    if (command == "text") return input::type(rest), true;
    if (command == "shot") return shot_ = rest, !rest.empty();
    if (command == "mouse") return runMouse(rest);
    return command == "key" && runKey(rest);
}

bool ScriptRunner::runMouse(const std::string& rest) {
    std::istringstream in(rest);
    std::string action = "move", name;
    if (!rest.empty() && std::isalpha(static_cast<unsigned char>(rest[0]))) in >> action;
    float x = 0, y = 0;
    if (!(in >> x >> y)) return false;
    input::moveMouse(x, y);
    if (action == "wheel") {
        float turn = 0;
        if (!(in >> turn)) return false;
        input::turnWheel(0, turn);
        return true;
    }
    in >> name;
    if (action == "down" || action == "click") input::button(buttonCode(name), true);
    if (action == "up" || action == "click") input::button(buttonCode(name), false);
    return action == "move" || action == "down" || action == "up" || action == "click";
}

bool ScriptRunner::runKey(const std::string& rest) {
    std::istringstream in(rest);
    std::string first, second;
    in >> first;
    const bool held = (first == "down" || first == "up") && in >> second;
    std::vector<int> codes;
    std::istringstream chord(held ? second : first);
    for (std::string name; std::getline(chord, name, '+');) codes.push_back(keyCode(name));
    if (codes.empty() || std::count(codes.begin(), codes.end(), -1)) return false;
    if (!held || first == "down")
        for (const int code : codes) input::key(code, true);
    if (!held || first == "up")
        for (auto code = codes.rbegin(); code != codes.rend(); ++code) input::key(*code, false);
    return true;
}
