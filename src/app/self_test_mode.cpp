#include "app/self_test_mode.h"

#include <cstdio>
#include <optional>
#include <string_view>

#include "app/main_window.h"
#include "model/catalog.h"
#include "render/renderer.h"
#include "selftest/self_test.h"
#include "services/app_context.h"
#include "services/diag.h"
#include "services/platform.h"

namespace {

constexpr int kNotUnderstood = 2;

std::optional<SelfTestOptions> readOptions(int argc, char** argv) {
    SelfTestOptions options;
    for (int i = 2; i < argc; ++i) {
        const std::string_view word = argv[i];
        if (word == "--auto")
            options.autoRun = true;
        else if (word == "--out" && i + 1 < argc && *argv[i + 1] && !std::string_view(argv[i + 1]).starts_with("--"))
            options.outPath = argv[++i];
        else
            return {};
    }
    return options;
}

// An automatic run waits for nobody.
void complain(const SelfTestOptions& options, const std::string& sentence) {
    if (options.autoRun)
        std::fprintf(stderr, "%s\n", sentence.c_str());
    else
        fatalDialog(sentence);
}

int testIn(GLFWwindow* window, const AppContext& app, const SelfTestOptions& options) {
    Renderer renderer;
    std::string error;
    if (!renderer.init(app.paths.root, &error)) {
        complain(options, "Korvantis can't draw on this graphics card:\n" + error.substr(0, 1500));
        return 1;
    }
    const int code = runSelfTest(window, renderer, app, app.paths.root, options);
    renderer.shutdown();
    return code;
}

}  // namespace

int selfTestMode(int argc, char** argv, const std::string& root) {
    const std::optional<SelfTestOptions> options = readOptions(argc, argv);
    if (!options) {
        std::fputs("usage: korvantis --self-test [--auto] [--out FILE]\n", stderr);
        return kNotUnderstood;
    }
    AppContext app;
    app.paths = AppPaths::detect(root);
    diag::init(app.paths.support);
    app.settings.load(app.settingsFile());
    if (options->autoRun) startSelfTestWatchdog();

    int code = 1;
    if (GLFWwindow* window = openWindow(app.settings)) {
        setAllowUnverifiedAssets(app.settings.allowUnverifiedAssets);
        initCatalog(root + "/assets");
        code = testIn(window, app, *options);
        closeWindow(window);
    } else {
        complain(*options, "Korvantis needs a display with OpenGL 4.1.");
    }
    diag::cleanExit();
    return code;
}
