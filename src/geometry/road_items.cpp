#include "geometry/road_items.h"

#include <algorithm>

namespace {

template <class Item, class Wanted>
void sortIn(std::unordered_map<uint32_t, RoadItems>& items, const std::vector<Item>& list,
            std::vector<const Item*> RoadItems::*member, const Wanted& wanted) {
    for (const Item& item : list)
        if (wanted(item.road)) (items[item.road].*member).push_back(&item);
}

template <class Wanted>
std::unordered_map<uint32_t, RoadItems> sortItems(const Network& map, const Wanted& wanted) {
    std::unordered_map<uint32_t, RoadItems> items;
    sortIn(items, map.areas, &RoadItems::areas, wanted);
    sortIn(items, map.barriers, &RoadItems::barriers, wanted);
    sortIn(items, map.signs, &RoadItems::signs, wanted);
    sortIn(items, map.piers, &RoadItems::piers, wanted);
    sortIn(items, map.tunnels, &RoadItems::tunnels, [](uint32_t) { return true; });
    return items;
}

}  // namespace

RoadItemIndex::RoadItemIndex(const Network& map) : items_(sortItems(map, [](uint32_t) { return true; })) {}

RoadItemIndex::RoadItemIndex(const Network& map, const std::vector<uint32_t>& roads)
    : items_(sortItems(map, [&](uint32_t road) { return std::binary_search(roads.begin(), roads.end(), road); })) {}

const RoadItems& RoadItemIndex::on(uint32_t road) const {
    static const RoadItems nothing;
    const auto found = items_.find(road);
    return found == items_.end() ? nothing : found->second;
}
