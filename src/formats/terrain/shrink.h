#pragma once
// Colours with fewer pixels than their file has: each is the mean of a square.

#include <algorithm>
#include <array>
#include <cstdint>

#include "geometry/parallel.h"

using Pixel = std::array<uint8_t, 4>;

// The side of the squares that leave at most `mostSide` pixels along a side; 0 = no limit.
inline int shrinkFactor(int width, int height, int mostSide) {
    return mostSide > 0 ? std::max(0, std::max(width, height) - 1) / mostSide + 1 : 1;
}

inline int shrunk(int side, int factor) { return std::max(1, side / factor); }

// Fills shrunk(width) x shrunk(height) pixels from `pixelAt(x, y)`.
template <class PixelAt>
void shrinkPixels(int width, int height, int factor, PixelAt pixelAt, uint8_t* out) {
    const int columns = shrunk(width, factor);
    inParallel(size_t(shrunk(height, factor)), [&](size_t row) {
        const int top = int(row) * factor, bottom = std::min(top + factor, height);
        uint8_t* to = out + row * columns * 4;
        for (int column = 0; column < columns; ++column, to += 4) {
            const int left = column * factor, right = std::min(left + factor, width);
            std::array<uint64_t, 4> sum{};
            for (int y = top; y < bottom; ++y)
                for (int x = left; x < right; ++x) {
                    const Pixel pixel = pixelAt(x, y);
                    for (int c = 0; c < 4; ++c) sum[c] += pixel[c];
                }
            const uint64_t count = uint64_t(right - left) * (bottom - top);
            for (int c = 0; c < 4; ++c) to[c] = uint8_t(sum[c] / count);
        }
    });
}

// Grey, grey with alpha, colours, or colours with alpha.
inline auto pixelsOf(const uint8_t* samples, int width, int channels = 4) {
    return [=](int x, int y) -> Pixel {
        const uint8_t* at = samples + (size_t(y) * width + x) * channels;
        if (channels < 3) return {at[0], at[0], at[0], channels == 2 ? at[1] : uint8_t(255)};
        return {at[0], at[1], at[2], channels == 4 ? at[3] : uint8_t(255)};
    };
}
