#include "model/terrain_noise.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <vector>

namespace {

// The unit vectors that noise gradients are taken from. A table, as each point needs dozens of sines otherwise.
const std::vector<glm::vec2>& gradients() {
    static const std::vector<glm::vec2> table = [] {
        constexpr int kDirections = 0x10000;
        std::vector<glm::vec2> directions(kDirections);
        for (int i = 0; i < kDirections; ++i) {
            const float angle = i * (1.f / kDirections) * 6.2831855f;
            directions[i] = {std::cos(angle), std::sin(angle)};
        }
        return directions;
    }();
    return table;
}

float fade(float t) { return ((6 * t - 15) * t + 10) * t * t * t; }

}  // namespace

uint32_t noiseHash(int ix, int iz, uint32_t seed) {
    uint32_t h = (seed * 0x9e3779b1u) ^ (uint32_t(ix) * 0x85ebca77u) ^ (uint32_t(iz) * 0xc2b2ae3du);
    h ^= h >> 15;
    h *= 0x2c1b3c6du;
    h ^= h >> 12;
    h *= 0x297a2d39u;
    h ^= h >> 15;
    return h;
}

float gradientNoise(float x, float z, uint32_t seed) {
    const std::vector<glm::vec2>& table = gradients();
    const int ix = int(std::floor(x)), iz = int(std::floor(z));
    const float fx = x - ix, fz = z - iz;
    const auto corner = [&](int dx, int dz) {
        const glm::vec2& gradient = table[noiseHash(ix + dx, iz + dz, seed) & 0xffff];
        return gradient.x * (fx - dx) + gradient.y * (fz - dz);
    };
    const float u = fade(fx), v = fade(fz);
    return 1.414f * glm::mix(glm::mix(corner(0, 0), corner(1, 0), u), glm::mix(corner(0, 1), corner(1, 1), u), v);
}

float fbm(float x, float z, uint32_t seed, int octaves) {
    float sum = 0, norm = 0, amp = 1;
    for (int octave = 0; octave < octaves; ++octave) {
        sum += amp * gradientNoise(x, z, seed + 1013u * octave);
        norm += amp;
        amp *= 0.5f;
        x = 2.03f * x + 17.3f;
        z = 2.03f * z - 9.1f;
    }
    return sum / norm;
}

glm::vec2 warpDomain(float x, float z, uint32_t seed, float strength) {
    const float wx = fbm(x + 3.1f, z + 7.7f, seed + 11, 3);
    const float wz = fbm(x - 8.3f, z + 1.9f, seed + 23, 3);
    return {x + strength * wx, z + strength * wz};
}

float ridgedNoise(float x, float z, uint32_t seed) {
    constexpr float kMost = 0.984375f;  // the sum of all octaves' factors
    float sum = 0, weight = 1, factor = 0.5f;
    for (int octave = 0; octave < 6; ++octave) {
        const float ridge = 1 - std::abs(gradientNoise(x, z, seed + 7919u * octave));
        const float t = ridge * ridge * weight;
        weight = std::clamp(2 * t, 0.f, 1.f);  // detail gathers on the crests
        sum += t * factor;
        factor *= 0.5f;
        x = 2.1f * x - 5.7f;
        z = 2.1f * z + 3.3f;
    }
    return std::pow(sum / kMost, 2.2f);
}
