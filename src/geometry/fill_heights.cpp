/*
 * Fills unknown heights from coarse to fine: each level is averaged into one half as fine, that
 * one is filled by recursion, and its heights are interpolated back into the gaps and smoothed.
 * Known samples keep their heights throughout, and `known` is not changed by filling, so smoothing
 * can still tell the gaps apart.
 */
#include "geometry/fill_heights.h"

#include <glm/common.hpp>
#include <utility>

#include "geometry/parallel.h"

namespace {

// Half as fine, from the means of what is known.
PartialHeights coarser(const PartialHeights& fine) {
    // Rounded up, so that an odd last column or row keeps a coarse sample: 5 columns give 3, the
    // last averaging one column only.
    PartialHeights coarse((fine.columns + 1) / 2, (fine.rows + 1) / 2);
    for (int z = 0; z < coarse.rows; ++z)
        for (int x = 0; x < coarse.columns; ++x) {
            float sum = 0;
            int count = 0;
            for (int k = 0; k < 4; ++k) {
                const int column = 2 * x + k % 2, row = 2 * z + k / 2;
                if (column >= fine.columns || row >= fine.rows || !fine.known[fine.at(column, row)]) continue;
                sum += fine.heights[fine.at(column, row)];
                ++count;
            }
            coarse.known[coarse.at(x, z)] = count > 0;
            coarse.heights[coarse.at(x, z)] = count > 0 ? sum / float(count) : 0;
        }
    return coarse;
}

// Draws what is not known tight between the rest, like a skin.
void smoothen(PartialHeights& land) {
    constexpr int kTimes = 16;             // the coarser levels have done the rest
    constexpr size_t kWorthAThread = 1e5;  // samples
    const size_t size = land.heights.size(), parts = 1 + size / kWorthAThread;
    // Starts as a copy because known samples are skipped below, yet have to be right in both
    // buffers after each swap.
    std::vector<float> next = land.heights;
    for (int pass = 0; pass < kTimes; ++pass) {
        inParallel(parts, [&](size_t part) {
            // The parts' rows don't overlap, and all read the old heights while writing `next`.
            // For 500 x 500 samples there are 3 parts, starting at rows 0, 166 and 333.
            for (int z = int(land.rows * part / parts); z < int(land.rows * (part + 1) / parts); ++z)
                for (int x = 0; x < land.columns; ++x) {
                    const size_t i = land.at(x, z);
                    if (land.known[i]) continue;
                    const std::vector<float>& h = land.heights;
                    next[i] = (h[land.at(x - 1, z)] + h[land.at(x + 1, z)] + h[land.at(x, z - 1)] + h[land.at(x, z + 1)]) / 4;
                }
        });
        std::swap(land.heights, next);
    }
}

}  // namespace

void fillGaps(PartialHeights& land) {
    // Ends the recursion; a single coarse sample with nothing known stays 0.
    if (land.columns < 2 && land.rows < 2) return;
    PartialHeights coarse = coarser(land);
    fillGaps(coarse);
    for (int z = 0; z < land.rows; ++z)
        for (int x = 0; x < land.columns; ++x) {
            if (land.known[land.at(x, z)]) continue;
            // The middle of four fine samples is a coarse one's place.
            const int left = (x + 1) / 2 - 1, above = (z + 1) / 2 - 1;
            // For x = 4, `left` is 1 and u is 0.75, as coarse sample 2 is the nearer one. At x =
            // 0, `left` is -1, so `at` has to cope with places just outside the grid.
            const float u = x % 2 ? 0.25f : 0.75f, v = z % 2 ? 0.25f : 0.75f;
            const auto h = [&](int dx, int dz) { return coarse.heights[coarse.at(left + dx, above + dz)]; };
            land.heights[land.at(x, z)] = glm::mix(glm::mix(h(0, 0), h(1, 0), u), glm::mix(h(0, 1), h(1, 1), u), v);
        }
    smoothen(land);
}
