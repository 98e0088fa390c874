#pragma once
// The beginning of a frame of the window, the same for every screen: fonts for the present scale, the input that waits, ImGui.

#include <string>

struct GLFWwindow;
struct Settings;

class UiFrame {
public:
    // `root` is the installation, with the font files.
    void begin(GLFWwindow* window, const Settings& settings, const std::string& root);

private:
    void refreshFonts(float scale, const std::string& root);

    float scale_ = 0;
};
