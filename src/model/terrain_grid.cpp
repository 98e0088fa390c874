#include "model/terrain_grid.h"

SampleBox samplesIn(const Terrain& terrain, const glm::vec2& min, const glm::vec2& max, int border) {
    // Held to the grid before they become integers: a damaged shape may lie anywhere.
    const auto first = [&](float at, float origin, int res) {
        return int(std::fmin(std::fmax(std::floor((at - origin) / terrain.cell), float(border)), float(res)));
    };
    const auto last = [&](float at, float origin, int res) {
        return int(std::fmax(std::fmin(std::ceil((at - origin) / terrain.cell), float(res - 1 - border)), -1.f));
    };
    return {first(min.x, terrain.originX, terrain.resX), first(min.y, terrain.originZ, terrain.resZ),
            last(max.x, terrain.originX, terrain.resX), last(max.y, terrain.originZ, terrain.resZ)};
}
