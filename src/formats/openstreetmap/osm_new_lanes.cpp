#include "formats/openstreetmap/osm_new_lanes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <glm/geometric.hpp>
#include <tuple>
#include <utility>

#include "model/plane.h"
#include "topology/gores.h"

namespace {

constexpr float kStraightOn = 0.7f;  // cosine of 45 degrees

// On which sides others leave a street, or join it.
struct Sides {
    bool left = false, right = false;
};

// Looks along a street from where it gets wider: ahead with the traffic, or back to where that comes from.
class Outlook {
public:
    Outlook(const Network& map, const std::vector<OsmStretch>& stretches, bool ahead)
        : map_(map), stretches_(stretches), ahead_(ahead) {}

    Sides from(uint32_t node, uint32_t wide) const;

private:
    size_t lanesBeyond(uint32_t node, uint32_t road) const {
        return trafficLanesAt(endAt(map_, *map_.road(road), node), !ahead_).size();
    }
    glm::vec2 directionFrom(uint32_t node, uint32_t road) const;
    uint32_t mainRoad(uint32_t node, const glm::vec2& along, const std::vector<uint32_t>& roads) const;
    bool liesLeft(uint32_t node, const glm::vec2& along, uint32_t road) const;

    const Network& map_;
    const std::vector<OsmStretch>& stretches_;  // of the roads, in their order
    bool ahead_;
};

glm::vec2 Outlook::directionFrom(uint32_t node, uint32_t road) const {
    constexpr float kAway = 20;  // m
    const EndAt end = endAt(map_, *map_.road(road), node);
    const glm::vec3 away = end.curve.at(end.station(std::min(kAway, end.curve.length / 2))).pos;
    return glm::normalize(inPlan(away - end.sample.pos));
}

// The one that goes on as the street, 0 where all turn away.
uint32_t Outlook::mainRoad(uint32_t node, const glm::vec2& along, const std::vector<uint32_t>& roads) const {
    std::tuple<bool, size_t, float> best;
    uint32_t main = 0;
    for (const uint32_t id : roads) {
        const float straight = glm::dot(along, directionFrom(node, id));
        const bool link = isLink(*stretches_[map_.road(id) - map_.roads.data()].way);
        const std::tuple rank{!link, lanesBeyond(node, id), straight};
        if (straight < kStraightOn || (main && rank < best)) continue;
        best = rank;
        main = id;
    }
    return main;
}

// The branches of a lane split begin side by side.
bool Outlook::liesLeft(uint32_t node, const glm::vec2& along, uint32_t road) const {
    GoreSide left, right;
    if (goreSides(map_, node, left, right)) return left.road == road;
    return cross(along, directionFrom(node, road)) < 0;
}

Sides Outlook::from(uint32_t node, uint32_t wide) const {
    constexpr int kMostRoads = 20;
    const size_t lanes = lanesBeyond(node, wide);
    for (int i = 0; i < kMostRoads; ++i) {
        const Road& road = *map_.road(wide);
        node = otherEnd(road, node);
        const glm::vec2 along = -directionFrom(node, road.id);
        std::vector<uint32_t> others = map_.roadsAt(node);
        std::erase_if(others, [&](uint32_t id) {
            const bool back = id == road.id || glm::dot(along, directionFrom(node, id)) < -kStraightOn;
            return back || lanesBeyond(node, id) == 0;
        });
        const uint32_t main = mainRoad(node, along, others);
        if (main && lanesBeyond(node, main) >= lanes) {  // they all go on
            wide = main;
            continue;
        }
        Sides sides;
        const glm::vec2 onwards = main ? directionFrom(node, main) : along;
        for (const uint32_t id : others)
            if (id != main) (liesLeft(node, onwards, id) ? sides.left : sides.right) = true;
        return sides;
    }
    return {};
}

}  // namespace

NewLaneSides newLaneSides(const Network& map, const std::vector<OsmStretch>& stretches, bool drivesLeft) {
    const int inner = drivesLeft ? 1 : -1;
    NewLaneSides result;
    for (const Node& node : map.nodes) {
        const std::vector<uint32_t> roads = map.roadsAt(node.id);
        if (node.split || roads.size() != 2) continue;
        // By the way its traffic runs: from the first road into the second, and back.
        std::array<size_t, 2> arrive, leave;
        for (const int way : {0, 1}) {
            arrive[way] = trafficLanesAt(endAt(map, *map.road(roads[way]), node.id), true).size();
            leave[way] = trafficLanesAt(endAt(map, *map.road(roads[1 - way]), node.id), false).size();
        }
        const bool inLine = (arrive[0] + leave[0] + arrive[1] + leave[1]) % 2 == 0;  // some lanes lie just opposite each other
        for (const int way : {0, 1}) {
            if (arrive[way] == leave[way] || arrive[way] == 0 || leave[way] == 0) continue;
            const bool begin = leave[way] > arrive[way];
            Sides sides = Outlook(map, stretches, begin).from(node.id, roads[begin ? 1 - way : way]);
            if (!begin) std::swap(sides.left, sides.right);  // seen against the traffic
            if (sides.left == sides.right && inLine) continue;
            const int usual = sides.left && !begin ? -inner : inner;
            result[{node.id, roads[way]}] = sides.left == sides.right ? usual : sides.left ? -1 : 1;
        }
    }
    return result;
}
