#include "scenario/lane_room.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "geometry/lane_connections.h"
#include "model/plane.h"

namespace {

constexpr float kCarNeeds = 2.2f;   // m
constexpr float kFullShare = 0.9f;  // of its nominal width that a lane has where it is all there
constexpr float kStep = 1;          // m

float roomyWidth(const Lane& lane) { return std::min(kCarNeeds, kFullShare * lane.width); }

}  // namespace

bool stepsAside(uint8_t kind, const std::vector<glm::vec3>& path) {
    if (kind != kTurnStraight || path.size() < 2) return false;
    const glm::vec2 heading = inPlan(path[1] - path[0]), step = inPlan(path.back() - path.front());
    const float aside = std::abs(cross(heading, step));
    return aside > kSameLaneWithin * glm::length(heading) && glm::dot(heading, step) < aside;
}

bool roomInLane(const Profile& profile, int lane, float s) {
    return lane >= 0 && lane < laneCount(profile) && trafficLane(profile.lanes[lane]) &&
           profile.laneWidthAt(lane, s) >= roomyWidth(profile.lanes[lane]);
}

float openAhead(const Profile& profile, int lane, float s, int dir, float reach) {
    if (!profile.shaped()) return reach;
    const float roomy = roomyWidth(profile.lanes[lane]);
    std::vector<float> edges;
    float tight = reach;  // where it has last become too narrow
    for (float ahead = 0; ahead < reach; ahead += kStep) {
        edgesAt(profile, s + static_cast<float>(dir) * ahead, edges);
        const float width = edges[lane + 1] - edges[lane];
        tight = width >= roomy ? reach : std::min(tight, ahead);
        if (!laneOpen(width)) return tight;
    }
    return reach;
}

int openLaneBeside(const Profile& profile, int lane, int side, float s) {
    const int next = nextOpenLane(profile, lane, side, s);
    const bool sameWay = next >= 0 && trafficLane(profile.lanes[next]) && profile.lanes[next].dir == profile.lanes[lane].dir;
    return sameWay ? next : -1;
}

float openBeyondNode(const Network& map, const GeoCache& geo, const LaneRouter& router, const LaneWay& way) {
    constexpr float kSoon = 60;  // m
    const Road& road = *map.road(way.road);
    const Node* node = map.node(way.dir > 0 ? road.b : road.a);
    if (!node || road.profile.lanes[way.lane].dir != way.dir) return INFINITY;
    const std::vector<LaneNext> ways = router.next(way);
    float furthest = node->split && ways.empty() ? INFINITY : 0;  // at a split everybody finds a lane
    for (const LaneNext& next : ways) {
        if (stepsAside(next.kind, next.path)) continue;
        const RoadSpan span = drivableSpan(*geo.road(next.way.road));
        const float reach = std::min(kSoon, span.s1 - span.s0), from = next.way.dir > 0 ? span.s0 : span.s1;
        const float open = openAhead(map.road(next.way.road)->profile, next.way.lane, from, next.way.dir, reach);
        furthest = std::max(furthest, open < reach ? open : INFINITY);
    }
    return furthest;
}
