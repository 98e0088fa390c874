#include "geometry/changed_ground.h"

#include <algorithm>
#include <cmath>

#include "model/terrain_grid.h"

ChangedGround::ChangedGround(const Terrain& before, const Terrain& land)
    : grid_(land),
      columns_((land.resX + kSide - 1) / kSide),
      rows_((land.resZ + kSide - 1) / kSide),
      new_(size_t(columns_) * rows_, 0) {
    grid_.heights.reset();
    grid_.water.reset();
    const bool comparable = before.resX == land.resX && before.resZ == land.resZ;
    for (int z = 0; z < land.resZ; ++z)
        for (int x = 0; x < land.resX; ++x) {
            const size_t i = size_t(z) * land.resX + x;
            if (!comparable || groundAt(before, i) != groundAt(land, i)) new_[size_t(z / kSide) * columns_ + x / kSide] = 1;
        }
    constexpr float kReach = 40;  // m over which a road comes down from a dam, and its banks from that
    spread(kReach);
}

void ChangedGround::spread(float reach) {
    const int blocks = int(std::ceil(reach / (kSide * grid_.cell)));
    const auto along = [&](int count, int step, int lines, int lineStep) {
        const std::vector<uint8_t> from = new_;
        for (int line = 0; line < lines; ++line)
            for (int i = 0; i < count; ++i)
                for (int k = std::max(0, i - blocks); k <= std::min(count - 1, i + blocks); ++k)
                    new_[size_t(line) * lineStep + size_t(i) * step] |= from[size_t(line) * lineStep + size_t(k) * step];
    };
    along(columns_, 1, rows_, columns_);
    along(rows_, columns_, columns_, 1);
}

bool ChangedGround::reaches(const glm::vec2& at) const {
    const auto block = [&](float place, float origin, int count) {
        return std::clamp(int((place - origin) / (kSide * grid_.cell)), 0, count - 1);
    };
    return new_[size_t(block(at.y, grid_.originZ, rows_)) * columns_ + block(at.x, grid_.originX, columns_)];
}
