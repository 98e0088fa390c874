#include <cstdio>
#include <filesystem>

#include "app/app_context.h"
#include "cli/cli.h"
#include "cli/modes.h"

namespace {

int notYet(int, char** argv, const std::string&) {
    std::fprintf(stderr, "korvantis %s is not there yet.\n", argv[1]);
    return 1;
}

struct Mode {
    const char* name;
    int (*run)(int argc, char** argv, const std::string& root);
};

constexpr Mode kWindowless[] = {
    {"--preview", notYet},     {"--illustrations", notYet}, {"--make-icon", notYet},
    {"--sign-atlas", notYet},  {"--make-ico", notYet},      {"--list-assets", listAssets},
    {"--import-xodr", notYet}, {"--import-osm", notYet},    {"--import-heightmap", notYet},
};

int runWindowed(int, char**) {
    std::fputs("The window is not there yet. See korvantis --help-cli for what works without one.\n", stderr);
    return 1;
}

int run(int argc, char** argv) {
    const std::string first = argc > 1 ? argv[1] : "";
    for (const Mode& mode : kWindowless)
        if (first == mode.name) return mode.run(argc, argv, findProjectRoot());
    if (isCliCommand(first)) return runCli(argc, argv, findProjectRoot());

    // A misspelt command must not open a window in the middle of somebody's script.
    std::error_code code;
    if (first.starts_with("--") && first != "--self-test" && !std::filesystem::exists(first, code)) return cliUsage();
    return runWindowed(argc, argv);
}

}  // namespace

int main(int argc, char** argv) {
    const int result = run(argc, argv);
    if (std::fflush(stdout) == 0 && !std::ferror(stdout)) return result;
    std::fputs("The output could not be written.\n", stderr);
    return 1;
}
