#include "startmenu/credits.h"

#include <GLFW/glfw3.h>
#include <assimp/version.h>
#include <imgui.h>
#include <png.h>
#include <zlib.h>

#include <glm/detail/setup.hpp>
#include <nlohmann/json.hpp>
#include <pugixml.hpp>

namespace {

std::string version(std::initializer_list<int> numbers) {
    std::string text;
    for (const int number : numbers) text += (text.empty() ? " " : ".") + std::to_string(number);
    return text;
}

std::string glfwVersion() {
    int major, minor, revision;
    glfwGetVersion(&major, &minor, &revision);
    return version({major, minor, revision});
}

std::string assimpVersion() { return version({int(aiGetVersionMajor()), int(aiGetVersionMinor()), int(aiGetVersionPatch())}); }

}  // namespace

std::vector<SoftwareCredit> softwareCredits() {
    return {
        {"GLFW" + glfwVersion(), "Marcus Geelnard, Camilla Löwy", "zlib/libpng", "https://www.glfw.org"},
        {std::string("Dear ImGui ") + ImGui::GetVersion(), "Omar Cornut", "MIT", "https://github.com/ocornut/imgui"},
        {"GLM" + version({GLM_VERSION_MAJOR, GLM_VERSION_MINOR, GLM_VERSION_PATCH}), "G-Truc Creation", "MIT",
         "https://github.com/g-truc/glm"},
        {"stb_image, stb_image_write, stb_truetype", "Sean Barrett", "MIT / Public domain", "https://github.com/nothings/stb"},
        {"JSON for Modern C++" + version({NLOHMANN_JSON_VERSION_MAJOR, NLOHMANN_JSON_VERSION_MINOR, NLOHMANN_JSON_VERSION_PATCH}),
         "Niels Lohmann", "MIT", "https://json.nlohmann.me"},
        {"Open Asset Import Library" + assimpVersion(), "The Assimp team", "BSD 3-Clause", "https://www.assimp.org"},
        {std::string("zlib ") + zlibVersion(), "Jean-loup Gailly, Mark Adler", "zlib", "https://zlib.net"},
        {"libpng " PNG_LIBPNG_VER_STRING, "The PNG Reference Library Authors", "PNG Reference Library License",
         "http://www.libpng.org"},
        {"pugixml" + version({PUGIXML_VERSION / 1000, PUGIXML_VERSION / 10 % 100}), "Arseny Kapoulkine", "MIT",
         "https://pugixml.org"},
        {"libepoxy", "Intel, Emmanuele Bassi and others", "MIT", "https://github.com/anholt/libepoxy"},
        {"Xlib", "The X.Org Foundation and others", "MIT", "https://www.x.org"},
        {"FreeType", "David Turner, Robert Wilhelm, Werner Lemberg", "FreeType License", "https://freetype.org"},
        {"Open Sans typeface", "Steve Matteson", "Apache 2.0", "https://www.opensans.com"},
    };
}
