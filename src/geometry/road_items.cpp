#include "geometry/road_items.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

namespace {

template <class Item, class Wanted>
void sortIn(std::unordered_map<uint32_t, RoadItems>& items, const std::vector<Item>& list,
            std::vector<const Item*> RoadItems::*member, const Wanted& wanted) {
    for (const Item& item : list)
        if (wanted(item.road)) (items[item.road].*member).push_back(&item);
}

template <class Wanted, class WantedTunnels>
std::unordered_map<uint32_t, RoadItems> sortItems(const Network& map, const Wanted& wanted, const WantedTunnels& wantedTunnels) {
    std::unordered_map<uint32_t, RoadItems> items;
    sortIn(items, map.areas, &RoadItems::areas, wanted);
    sortIn(items, map.barriers, &RoadItems::barriers, wanted);
    sortIn(items, map.signs, &RoadItems::signs, wanted);
    sortIn(items, map.piers, &RoadItems::piers, wanted);
    sortIn(items, map.tunnels, &RoadItems::tunnels, wantedTunnels);
    return items;
}

constexpr auto kAll = [](uint32_t) { return true; };

// A tube depends on those it goes on into, and these on the next.
std::unordered_set<uint32_t> withNeighbours(const Network& map, const std::vector<uint32_t>& roads) {
    std::unordered_set<uint32_t> near(roads.begin(), roads.end());
    for (int i = 0; i < 2; ++i)
        for (const uint32_t id : std::vector(near.begin(), near.end()))
            if (const Road* road = map.road(id))
                for (const uint32_t node : {road->a, road->b})
                    for (const uint32_t next : map.roadsAt(node)) near.insert(next);
    return near;
}

}  // namespace

RoadItemIndex::RoadItemIndex(const Network& map) : items_(sortItems(map, kAll, kAll)) {}

RoadItemIndex::RoadItemIndex(const Network& map, const std::vector<uint32_t>& roads)
    : items_(sortItems(
          map, [&](uint32_t road) { return std::binary_search(roads.begin(), roads.end(), road); },
          [near = map.tunnels.empty() ? std::unordered_set<uint32_t>() : withNeighbours(map, roads)](uint32_t road) {
              return near.contains(road);
          })) {}

const RoadItems& RoadItemIndex::on(uint32_t road) const {
    static const RoadItems nothing;
    const auto found = items_.find(road);
    return found == items_.end() ? nothing : found->second;
}
