#pragma once

#include <algorithm>
#include <cmath>

// The row or column of a grid in which a coordinate lies. What lies beyond every map shares the outermost ones, and so does what
// is no number: the order of the arguments sees to that.
inline int gridCell(float v, float size) {
    constexpr float kFarthest = 1e7f;  // m
    return static_cast<int>(std::floor(std::min(kFarthest, std::max(-kFarthest, v)) / size));
}
