#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

// The row or column of a grid in which a coordinate lies. What lies beyond every map shares the outermost ones, and so does NaN:
// the order of the arguments sees to that.
inline int gridCell(float v, float size) {
    constexpr float kFarthest = 1e7f;  // m
    return static_cast<int>(std::floor(std::min(kFarthest, std::max(-kFarthest, v)) / size));
}

// A cell as the key of a map or the first of a sorted pair.
inline uint64_t gridKey(int column, int row) { return uint64_t(uint32_t(column)) << 32 | uint32_t(row); }
