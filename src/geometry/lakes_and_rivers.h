#pragma once
// Which parts of connected water are lakes, and which are rivers.

#include <cstdint>
#include <vector>

#include "model/terrain.h"

class LakesAndRivers {
public:
    using Samples = std::vector<size_t>;
    using Bands = std::vector<Samples>;  // by their steps from the first ones

    explicit LakesAndRivers(const Terrain& terrain);  // must have water, and stay as it is

    // All of the map's water.
    std::vector<Samples> connected();
    // Each connected part of the samples; its last one is one of its ends.
    std::vector<Samples> partsOf(const Samples& samples);
    // The lakes among connected water: where it is much wider than the rivers that lead there.
    Samples lakesIn(const Samples& water);
    // Connected water by its steps from one sample. A lake on the way, of which `isLake` tells by sample, is a single step.
    Bands bandsFrom(size_t first, const Samples& water, const std::vector<uint8_t>& isLake);
    // How many samples lie at the map's edge. Areas of water end one before it.
    std::ptrdiff_t countAtEdge(const Samples& samples) const;

private:
    void open(const Samples& samples);
    Bands spread(const Samples& first, const std::vector<uint8_t>* isLake = nullptr);
    Bands bandsFromShore(const Samples& water);
    bool isRiver(const Samples& part);

    const Terrain& terrain_;
    std::vector<uint8_t> open_;  // by sample: where `spread` may still go
};
