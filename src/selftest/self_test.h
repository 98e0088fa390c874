#pragma once
// The installation tests itself, in the program's real window: graphics, folders, a map drawn, saved, edited and exported. What
// it finds goes into one archive that a person can send.

#include <string>

class Renderer;
struct AppContext;
struct GLFWwindow;

struct SelfTestOptions {
    bool autoRun = false;  // asks nothing and never waits for a person
    std::string outPath;   // of the archive; empty: on the desktop
};

// Ends an automatic run that hangs, with exit code 4. Start it before the window opens: drivers hang there, too.
void startSelfTestWatchdog();

// Returns the program's exit code: 1 when a check failed.
int runSelfTest(GLFWwindow* window, Renderer& renderer, const AppContext& app, const std::string& root,
                const SelfTestOptions& options);
