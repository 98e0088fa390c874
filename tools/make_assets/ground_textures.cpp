/*
 * Draws three ground pictures, asphalt, concrete and soil, that can be laid side by side. Each
 * draw function hands ground() a base colour and a shade made of fine grain and broad patches;
 * ground() evens out the mean and writes the pixels. In every noise call the factor on `at` equals
 * the period after it, and both have to change together for opposite edges to meet.
 */
#include <algorithm>
#include <cmath>
#include <functional>
#include <glm/common.hpp>
#include <glm/vec3.hpp>

#include "pictures.h"
#include "tiled_noise.h"

namespace {

constexpr int kSize = 512;  // px
constexpr int kTone = 4;    // steps of the 256 shades: finer ones cannot be seen, and make large files

// `shade` is 1 where the ground has its plain colour. Its mean is moved to 1, since a repeated picture must not tint the land.
Image ground(const glm::vec3& colour, const std::function<float(const glm::vec2&)>& shade) {
    std::vector<float> shades(size_t(kSize) * kSize);
    double sum = 0;
    for (int y = 0; y < kSize; ++y)
        for (int x = 0; x < kSize; ++x) sum += shades[size_t(y) * kSize + x] = shade(glm::vec2(x, y) / float(kSize));
    const float level = float(shades.size() / sum);

    Image image(kSize, kSize);
    for (size_t i = 0; i < shades.size(); ++i) {
        // Only green is rounded; red and blue keep their distance to it, so the tint holds in all
        // shades. Plain asphalt has 95, which becomes 96, and the pixel 94, 96, 99.
        const float grey = std::round(shades[i] * level * colour.g / kTone) * kTone;
        for (int k = 0; k < 3; ++k) image.rgba[i * 4 + k] = uint8_t(std::clamp(grey + colour[k] - colour.g, 0.f, 255.f));
        image.rgba[i * 4 + 3] = 255;
    }
    return image;
}

}  // namespace

Image drawAsphalt() {
    return ground({93, 95, 98}, [](const glm::vec2& at) {
        const float stones = tiledNoise(at * 256.f, 256, 1), patches = tiledClouds(at * 6.f, 6, 3, 5);
        // Only the peaks of the noise above 0.75 are left, as single bright grains.
        const float bright = std::max(tiledNoise(at * 170.f, 170, 9) - 0.75f, 0.f);
        return 1 + 0.16f * (stones - 0.5f) + 0.07f * (patches - 0.5f) + 0.5f * bright;
    });
}

Image drawConcrete() {
    return ground({158, 157, 152}, [](const glm::vec2& at) {
        const float grain = tiledNoise(at * 200.f, 200, 21), stains = tiledClouds(at * 7.f, 7, 4, 25);
        const float pores = std::max(tiledNoise(at * 120.f, 120, 29) - 0.86f, 0.f);
        return 1 + 0.05f * (grain - 0.5f) + 0.07f * (stains - 0.5f) - 0.7f * pores;
    });
}

Image drawSoil() {
    return ground({153, 153, 153}, [](const glm::vec2& at) {
        const float tufts = tiledClouds(at * 44.f, 44, 3, 41), patches = tiledClouds(at * 5.f, 5, 3, 45);
        return 1 + 0.42f * (tufts - 0.5f) + 0.1f * (patches - 0.5f);
    });
}
