/*
 * Makes gradient noise that tiles. Each grid corner gets a direction hashed from its index and the
 * seed, and a point blends the rises seen from the four corners around it. Wrapping the corner
 * index before hashing is what makes opposite edges match, and tiledClouds keeps that while
 * summing finer layers.
 */
#include "tiled_noise.h"

#include <cmath>
#include <cstdint>
#include <glm/common.hpp>

namespace {

// How the field rises towards a point at `offset` from a corner of its grid.
float slopeAt(int x, int y, const glm::vec2& offset, int period, int seed) {
    // The second modulo keeps negative indices in range: with period 4, x = -1 gives -1, then 3,
    // the same column as x = 3.
    const uint32_t cell = uint32_t((x % period + period) % period + period * ((y % period + period) % period));
    uint32_t h = cell * 374761393u + uint32_t(seed) * 668265263u;
    h = (h ^ h >> 13) * 1274126177u;
    h = (h ^ h >> 16) * 2246822519u;
    const float angle = float((h ^ h >> 15) & 0xffff) / 65536 * 6.2831853f;
    return std::cos(angle) * offset.x + std::sin(angle) * offset.y;
}

}  // namespace

float tiledNoise(const glm::vec2& at, int period, int seed) {
    const glm::vec2 cell = glm::floor(at), f = at - cell, t = f * f * (3.f - 2.f * f);
    const int x = int(cell.x), y = int(cell.y);
    const auto slope = [&](int dx, int dy) { return slopeAt(x + dx, y + dy, f - glm::vec2(dx, dy), period, seed); };
    const float rise = glm::mix(glm::mix(slope(0, 0), slope(1, 0), t.x), glm::mix(slope(0, 1), slope(1, 1), t.x), t.y);
    return glm::clamp(0.5f + 0.75f * rise, 0.f, 1.f);
}

float tiledClouds(const glm::vec2& at, int period, int layers, int seed) {
    float sum = 0, weight = 1, total = 0;
    for (int i = 0; i < layers; ++i) {
        const int finer = 1 << i;
        // The period grows with the position, so every layer repeats over the same distance: with
        // period 4, layer 2 samples at * 4 with period 16.
        sum += weight * tiledNoise(at * float(finer), period * finer, seed + i);
        total += weight;
        weight /= 2;
    }
    return sum / total;
}
