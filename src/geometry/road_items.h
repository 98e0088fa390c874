#pragma once
// What stands on each road, found in one pass over the map instead of one per road.

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "model/network.h"

// In the map's order.
struct RoadItems {
    std::vector<const Area*> areas;
    std::vector<const Barrier*> barriers;
    std::vector<const Sign*> signs;
    std::vector<const Pier*> piers;
    std::vector<const Tunnel*> tunnels;
};

// Points into the map: valid until one of its lists changes. Threads may read it together.
class RoadItemIndex {
public:
    explicit RoadItemIndex(const Network& map);
    // Lists only these roads, whose ids ascend, and the tunnels near them: a tube opens into those it meets.
    RoadItemIndex(const Network& map, const std::vector<uint32_t>& roads);

    const RoadItems& on(uint32_t road) const;

private:
    std::unordered_map<uint32_t, RoadItems> items_;
};
