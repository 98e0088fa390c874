#pragma once
// Where new land differs from the ground that a map has. An elevation model can cover only a part of it.

#include <cstdint>
#include <glm/vec2.hpp>
#include <vector>

#include "model/terrain.h"

class ChangedGround {
public:
    ChangedGround(const Terrain& before, const Terrain& land);

    // Whether the land is new here, or so near that a road would feel it.
    bool reaches(const glm::vec2& at) const;

private:
    static constexpr int kSide = 8;  // samples in a row of a block

    void spread(float reach);

    Terrain grid_;  // without its heights
    int columns_, rows_;
    std::vector<uint8_t> new_;  // by block
};
