#include "formats/openstreetmap/osm_junctions.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <unordered_map>
#include <unordered_set>

#include "model/plane.h"

namespace {

constexpr float kNearest = 6;           // m between two junctions; between nearer ones there is no street
constexpr float kStraightOn = -0.766f;  // cosine of 140 degrees

class Twins {
public:
    Twins(Network& map, std::vector<OsmStretch>& stretches) : map_(map), stretches_(stretches), links_(map.roads.size()) {
        for (size_t i = 0; i < map.roads.size(); ++i)
            for (const uint32_t node : {map.roads[i].a, map.roads[i].b}) at_[node].push_back(i);
    }
    void run();

private:
    bool isLink(size_t road) const;
    bool goesOn(size_t link, uint32_t node) const;
    void join(size_t link);

    Network& map_;
    std::vector<OsmStretch>& stretches_;
    std::unordered_map<uint32_t, std::vector<size_t>> at_;  // roads by node
    std::unordered_set<uint32_t> joined_, gone_;            // nodes
    std::vector<bool> links_;                               // roads between them
};

glm::vec2 directionFrom(const Network& map, const Road& road, uint32_t node) {
    const std::vector<glm::vec3> points = map.roadPoints(road);
    const glm::vec2 along = inPlan(road.a == node ? points[1] - points[0] : points.end()[-2] - points.back());
    return along / std::max(glm::length(along), 1e-3f);
}

// Whether the link is part of a street that goes on beyond the node, and not a way across between two streets.
bool Twins::goesOn(size_t link, uint32_t node) const {
    const glm::vec2 dir = directionFrom(map_, map_.roads[link], node);
    return std::ranges::any_of(at_.at(node), [&](size_t other) {
        return other != link && glm::dot(dir, directionFrom(map_, map_.roads[other], node)) < kStraightOn;
    });
}

bool Twins::isLink(size_t index) const {
    const Road& road = map_.roads[index];
    if (lengthOf(map_.roadPoints(road)) > kNearest || joined_.contains(road.a) || joined_.contains(road.b)) return false;
    for (const uint32_t node : {road.a, road.b})
        if (at_.at(node).size() != 3 || map_.node(node)->control == JunctionControl::Roundabout || !goesOn(index, node))
            return false;
    return std::ranges::none_of(at_.at(road.a), [&](size_t other) {
        const Road& beside = map_.roads[other];
        return other != index && (beside.a == road.b || beside.b == road.b);
    });
}

void Twins::join(size_t link) {
    const uint32_t kept = map_.roads[link].a, other = map_.roads[link].b;
    Node& node = *map_.node(kept);
    const glm::vec3 middle = (node.pos + map_.node(other)->pos) / 2.f;
    std::vector<size_t> roads = at_[kept];
    roads.insert(roads.end(), at_[other].begin(), at_[other].end());
    std::erase(roads, link);
    for (const size_t i : roads) {
        Road& road = map_.roads[i];
        for (uint32_t* end : {&road.a, &road.b})
            if (*end == other) *end = kept;
        // A point so near to the moved end would bend the road back.
        std::erase_if(road.ctrl, [&](const glm::vec3& point) { return glm::distance(point, middle) < kNearest; });
    }
    node.pos = middle;
    at_[kept] = std::move(roads);
    joined_.insert({kept, other});
    gone_.insert(other);
    links_[link] = true;
}

void Twins::run() {
    {
        const Network::IndexScope index(map_);  // of the nodes, which all stay until the end
        for (size_t i = 0; i < map_.roads.size(); ++i)
            if (isLink(i)) join(i);
    }
    removeStretches(map_, stretches_, links_, gone_);
}

}  // namespace

void joinTwinJunctions(Network& map, std::vector<OsmStretch>& stretches) { Twins(map, stretches).run(); }

void dropStubs(Network& map, std::vector<OsmStretch>& stretches) {
    constexpr float kCar = 4;  // m
    std::vector<bool> stubs(map.roads.size());
    std::unordered_set<uint32_t> ends;
    {
        const Network::IndexScope index(map);
        for (size_t i = 0; i < map.roads.size(); ++i) {
            const Road& road = map.roads[i];
            const bool endsAtA = map.degree(road.a) == 1;
            if (endsAtA == (map.degree(road.b) == 1)) continue;
            float widest = 0;
            for (const uint32_t other : map.roadsAt(endsAtA ? road.b : road.a))
                if (other != road.id) widest = std::max(widest, map.road(other)->profile.width());
            if (lengthOf(map.roadPoints(road)) > widest / 2 + kCar) continue;
            stubs[i] = true;
            ends.insert(endsAtA ? road.a : road.b);
        }
    }
    removeStretches(map, stretches, stubs, ends);
}
