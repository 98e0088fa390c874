#pragma once
// Where tunnels and cuttings leave the terrain out: a grid over the plan, so that the ground shader looks at the few pieces near
// each pixel.

#include <cstdint>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>

struct GeoCache;

class TunnelCuts {
public:
    void refresh(const GeoCache& geo);
    void release();

    glm::ivec2 cells() const { return cells_; }  // 0 where nothing is left out
    glm::vec3 place() const { return place_; }   // (x, z) of the grid's corner, and its cells per m
    uint32_t texture() const { return texture_; }

private:
    glm::ivec2 cells_{0};
    glm::vec3 place_{0};
    uint64_t version_ = 0;
    uint32_t buffer_ = 0, texture_ = 0;
};
