#pragma once
// The pieces of tunnel under each terrain chunk, where the ground shader leaves the terrain out.

#include <cstdint>
#include <utility>
#include <vector>

struct GeoCache;

class TunnelCuts {
public:
    void refresh(const GeoCache& geo);
    void release();

    // First piece and number of pieces of a chunk.
    std::pair<int, int> of(int chunk) const;
    uint32_t texture() const { return texture_; }

private:
    std::vector<std::pair<int, int>> ranges_;
    uint64_t version_ = 0;
    uint32_t buffer_ = 0, texture_ = 0;
};
