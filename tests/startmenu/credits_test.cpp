#include "startmenu/credits.h"

#include <gtest/gtest.h>

#include "services/process.h"

// The packages' own version numbers, as their pkg-config files state them.
TEST(Credits, NameTheLibrariesThatRun) {
    const struct {
        const char *name, *package;
    } cases[] = {
        {"GLFW ", "glfw3"},
        {"zlib ", "zlib"},
        {"pugixml ", "pugixml"},
        {"Open Asset Import Library ", "assimp"},
        {"JSON for Modern C++ ", "nlohmann_json"},
    };
    for (const auto& c : cases) {
        std::string version = runProcess({"pkg-config", "--modversion", c.package}).output;
        version.pop_back();
        bool found = false;
        for (const SoftwareCredit& credit : softwareCredits()) found |= credit.name == c.name + version;
        EXPECT_TRUE(found) << c.name << version;
    }
}
