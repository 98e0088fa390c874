#include "topology/road_pieces.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "model/network.h"

namespace {

// What two pieces of one street have in common, wherever they lie. Their lines may differ.
Road character(Road road) {
    road.id = road.a = road.b = 0;
    road.ctrl.clear();
    road.offA = road.offB = 0;
    road.crosswalkA = road.crosswalkB = road.stopLineA = road.stopLineB = true;
    Profile section;
    section.name = road.profile.name;  // of an imported street
    section.lanes = std::move(road.profile.lanes);
    section.offset = road.profile.offset;
    road.profile = std::move(section);
    return road;
}

// The road as if it had been drawn from its other end.
Road turnedRound(const Network& map, const Road& road) {
    Network alone;
    for (const uint32_t id : {road.a, road.b})
        if (const Node* end = map.node(id)) alone.nodes.push_back(*end);
    alone.roads = {road};
    alone.reverseRoad(road.id);
    return alone.roads.front();
}

// The boundaries where the road begins or ends.
std::vector<float> edgesAtEnd(const Network& map, const Road& road, bool endB) {
    return edgesAt(road.profile, endB ? map.roadCurve(*map.road(road.id)).length : 0);
}

uint32_t roadBeyond(const Network& map, const Road& road, uint32_t node) {
    const std::vector<uint32_t> here = map.roadsAt(node);
    if (here.size() != 2 || here[0] == here[1]) return 0;
    return here[0] == road.id ? here[1] : here[0];
}

// Whether the road goes on beyond one of its ends as if nobody had clicked there.
bool goesOn(const Network& map, const Road& road, bool endB, uint32_t apart) {
    constexpr float kInLine = 0.01f;  // m
    const Node* node = map.node(endB ? road.b : road.a);
    const uint32_t beyond = node ? roadBeyond(map, road, node->id) : 0;
    if (!beyond || beyond == apart || node->split || !node->bindWorld.empty()) return false;
    Road next = *map.road(beyond);
    if ((endB ? next.a : next.b) != node->id) next = turnedRound(map, next);
    return character(road) == character(next) && std::ranges::equal(edgesAtEnd(map, road, endB), edgesAtEnd(map, next, !endB),
                                                                    [](float a, float b) { return std::abs(a - b) < kInLine; });
}

}  // namespace

uint32_t joinPieces(Network& map, uint32_t id, float& s, float toA, float toB, uint32_t apart) {
    for (;;) {
        const Road road = *map.road(id);
        const bool atA = s < toA && goesOn(map, road, false, apart);
        if (!atA && !(s + toB > map.roadCurve(road).length && goesOn(map, road, true, apart))) return id;

        const uint32_t joint = atA ? road.a : road.b;
        const Road next = *map.road(roadBeyond(map, road, joint));
        const uint32_t start = !atA ? road.a : otherEnd(next, joint);
        const float before = atA ? map.roadCurve(next).length : 0;
        const uint32_t joined = map.dissolveNode(joint);
        if (!joined) return id;
        id = joined;
        s += before;
        if (map.road(id)->a != start) map.reverseRoad(id);
    }
}
