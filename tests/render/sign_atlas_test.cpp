#include "render/sign_atlas.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <string>

#include "model/sign_catalogue.h"
#include "services/app_context.h"

namespace {

constexpr int kCell = 48;  // px

std::string pixels(const Image& atlas, const glm::vec4& rect) {
    std::string out;
    const int left = int(std::lround(rect.x * atlas.width)), top = int(std::lround(rect.y * atlas.height));
    for (int y = 0; y < kCell; ++y) out.append(reinterpret_cast<const char*>(atlas.pixel(left, top + y)), size_t(kCell) * 4);
    return out;
}

TEST(SignAtlas, EverySignAndSpeedHasAFaceOfItsOwn) {
    const Image atlas = renderSignAtlas(findProjectRoot() + "/resources/fonts/OpenSans-Bold.ttf", kCell);
    std::map<std::string, std::string> faces{{std::string(size_t(kCell) * kCell * 4, '\0'), "an empty place"}};
    for (int kind = 0; kind < int(signCatalogue().size()); ++kind) {
        std::vector<int> values = signSpeedValues(kind);
        if (values.empty()) values = {0};
        for (const int value : values) {
            const std::string name = signCatalogue()[kind].id + " " + std::to_string(value);
            const auto [same, isNew] = faces.emplace(pixels(atlas, signAtlasRect(kind, float(value))), name);
            EXPECT_TRUE(isNew) << name << " looks like " << same->second;
        }
    }
}

}  // namespace
