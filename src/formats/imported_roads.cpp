#include "formats/imported_roads.h"

#include <algorithm>

#include "geometry/road_items.h"
#include "model/ids.h"

std::optional<glm::vec3> pointBeyond(const Network& map, const Road& road, bool atEnd) {
    const uint32_t node = atEnd ? road.b : road.a;
    const std::vector<uint32_t> roads = map.roadsAt(node);
    if (roads.size() != 2) return {};
    const Road& other = *map.road(roads[0] == road.id ? roads[1] : roads[0]);
    const std::vector<glm::vec3> points = map.roadPoints(other);
    const bool fromStart = road.a == road.b ? atEnd : other.a == node;  // a ring goes on into itself
    return fromStart ? points[1] : points[points.size() - 2];
}

GeoCache junctionsAt(const Network& map, std::vector<uint32_t> nodes) {
    const Network::IndexScope index(map);
    // What a junction takes also depends on the nodes at the other ends of its roads, and on what these take.
    constexpr int kRounds = 3;
    GeoCache geo;
    geo.gpu = false;
    std::vector<uint32_t> roads, reached = nodes;
    for (int round = 0; round < kRounds; ++round) {
        std::vector<uint32_t> next;
        for (const uint32_t node : reached)
            for (const uint32_t id : map.roadsAt(node)) {
                const auto [entry, isNew] = geo.roads.try_emplace(id);
                if (!isNew) continue;
                const Road& road = *map.road(id);
                entry->second.from = road.a;
                entry->second.to = road.b;
                entry->second.curve = map.roadCurve(road);
                roads.push_back(id);
                next.insert(next.end(), {road.a, road.b});
            }
        reached = std::move(next);
    }
    std::sort(roads.begin(), roads.end());
    tidy(nodes);
    const RoadItemIndex items(map, roads);
    for (const uint32_t node : nodes) {
        geo.nodes.try_emplace(node);
        geo.computeJunction(map, items, *map.node(node));
    }
    return geo;
}

void addPiers(Network& map) {
    constexpr float kHigh = 0.5f;  // m
    const Network::IndexScope index(map);
    const auto high = [&](const glm::vec3& p) { return p.y > map.terrain.heightAt(p.x, p.z) + kHigh; };
    std::vector<Pier> piers;  // of the roads done: each call looks through those of the map
    for (const Road& road : map.roads) {
        const std::vector<glm::vec3> points = map.roadPoints(road);
        if (std::none_of(points.begin(), points.end(), high)) continue;
        // A bridge can be cut into short roads: each gets one in its middle at least.
        map.fillPiers(road.id, std::min(kUsualPierSpacing, map.roadCurve(road).length / 2));
        piers.insert(piers.end(), map.piers.begin(), map.piers.end());
        map.piers.clear();
    }
    map.piers = std::move(piers);
}
