#pragma once
// Heights for the samples of a grid of which nothing is known: the smoothest land between the others.

#include <algorithm>
#include <cstdint>
#include <vector>

struct PartialHeights {
    int columns, rows;
    std::vector<float> heights;  // m, row by row
    std::vector<uint8_t> known;

    PartialHeights(int columns, int rows)
        : columns(columns), rows(rows), heights(size_t(columns) * rows), known(size_t(columns) * rows) {}
    // Of the nearest sample in the grid.
    size_t at(int x, int z) const { return size_t(std::clamp(z, 0, rows - 1)) * columns + std::clamp(x, 0, columns - 1); }
};

// From coarser and coarser means. Known heights stay, and no other one is higher or lower than all of them.
void fillGaps(PartialHeights& land);
