#pragma once
// One run of the self-test. Its stages stand in files of their own: system_checks.cpp, look_checks.cpp, map_checks.cpp; then
// report.cpp, and self_test_window.cpp for the window.

#include <functional>
#include <glm/vec2.hpp>
#include <string>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"
#include "render/renderer.h"
#include "selftest/self_test.h"
#include "services/app_context.h"
#include "services/async_dialog.h"
#include "ui/ui_frame.h"

enum class Result : int { Pass, Warn, Fail };
const char* resultWord(Result result);  // "PASS", "WARN", "FAIL"

struct Check {
    std::string group, name, detail;
    Result result = Result::Pass;
    double ms = 0;  // 0 = not timed
};

struct Shot {
    std::string label, file;  // its name in the folder of pictures
    uint32_t texture = 0;     // GL name; rows from the bottom
    int width = 0, height = 0;
};

struct SelfTest {
    SelfTest(GLFWwindow* window, Renderer& renderer, const AppContext& app, const std::string& root,
             const SelfTestOptions& options)
        : window(window), renderer(renderer), app(app), root(root), options(options) {}

    GLFWwindow* window;
    Renderer& renderer;
    const AppContext& app;
    std::string root;
    SelfTestOptions options;

    std::vector<Check> checks;
    std::vector<Shot> shots;
    std::string stage;
    std::string workDir;
    std::string reportPath;  // fixed by the first report
    Network town;
    GeoCache townGeometry;
    std::string savedMapPath;  // empty until the town was saved and opened
    std::string openDrivePath;
    UiFrame frame;

    // What the tester says.
    int looksRight = -1;  // not answered
    char looksWrong[1000] = "";
    std::string fileDialog = "not tried";
    char notes[4000] = "";
    AsyncDialog dialog;

    int run();
    void add(const std::string& group, const std::string& name, Result result, const std::string& detail, double ms = 0);
    void progress(const std::string& text);  // shows what comes next; every long stage begins with it
    bool closed() const;
    int count(Result result) const;

    void checkGraphics();
    void checkSystem();
    void checkFolders();
    void buildTown();
    void checkLooks();
    void checkBlueprint();
    void checkSaveOpen();
    void checkEditor();
    void checkExports();
    void checkReadBack();
    void checkModels();

    // Photographs the framebuffer that is bound for reading. `contrast` is judged between the two corners, px from the lower
    // left.
    Shot grab(const std::string& label, int width, int height, double* contrast, glm::ivec2 from = {0, 0},
              glm::ivec2 to = {0, 0});

    std::string reportText() const;
    bool writeReport(std::string* error);

    void frameUi(const std::function<void()>& body);
    void summary();
};

// For the watchdog: what is under way, and that it goes on.
void noteStage(const std::string& stage);

std::string stamp(const char* format);  // the local time
double clockMs();                       // of a clock that only runs forwards

// The first OpenGL error since the last call, 0 for none.
unsigned takeGlError();
