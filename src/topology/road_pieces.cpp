#include "topology/road_pieces.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "model/network.h"

namespace {

// What two pieces of one street have in common, wherever they lie.
Road character(Road road) {
    road.id = road.a = road.b = 0;
    road.ctrl.clear();
    road.offA = road.offB = 0;
    road.crosswalkA = road.crosswalkB = road.stopLineA = road.stopLineB = true;
    Profile section;
    section.lanes = std::move(road.profile.lanes);
    section.marks = std::move(road.profile.marks);
    section.offset = road.profile.offset;
    road.profile = std::move(section);
    return road;
}

bool meetInLine(const Network& map, const Road& before, const Road& after) {
    constexpr float kInLine = 0.01f;  // m
    const std::vector<float> ends = edgesAt(before.profile, map.roadCurve(before).length), begins = edgesAt(after.profile, 0);
    return std::ranges::equal(ends, begins, [](float a, float b) { return std::abs(a - b) < kInLine; });
}

// Whether the road goes on beyond one of its ends as if nobody had clicked there.
bool goesOn(const Network& map, const Road& road, bool endB, uint32_t apart) {
    const Node* node = map.node(endB ? road.b : road.a);
    const std::vector<uint32_t> here = node ? map.roadsAt(node->id) : std::vector<uint32_t>();
    if (here.size() != 2 || here[0] == here[1] || node->split || !node->bindWorld.empty()) return false;
    const Road& next = *map.road(here[0] == road.id ? here[1] : here[0]);
    if (next.id == apart || (endB ? next.a : next.b) != node->id || !(character(road) == character(next))) return false;
    return endB ? meetInLine(map, road, next) : meetInLine(map, next, road);
}

}  // namespace

uint32_t joinPieces(Network& map, uint32_t id, float& s, float toA, float toB, uint32_t apart) {
    for (;;) {
        const Road road = *map.road(id);
        const bool atA = s < toA && goesOn(map, road, false, apart);
        if (!atA && !(s + toB > map.roadCurve(road).length && goesOn(map, road, true, apart))) return id;

        const uint32_t joint = atA ? road.a : road.b;
        const std::vector<uint32_t> here = map.roadsAt(joint);
        const Road& next = *map.road(here[0] == id ? here[1] : here[0]);
        const uint32_t start = atA ? next.a : road.a;
        const float before = atA ? map.roadCurve(next).length : 0;
        const uint32_t joined = map.dissolveNode(joint);
        if (!joined) return id;
        id = joined;
        s += before;
        if (map.road(id)->a != start) map.reverseRoad(id);
    }
}
