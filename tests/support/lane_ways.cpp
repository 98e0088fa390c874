#include "support/lane_ways.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "model/plane.h"
#include "topology/lane_users.h"

LaneWays::LaneWays(const Network& map, const GeoCache& geo, const std::set<uint32_t>& roads)
    : map_(map), geo_(geo), router_(map, geo) {
    constexpr float kStep = 8;  // m
    for (const uint32_t id : roads) {
        const Road* road = map.road(id);
        if (!road || !geo.road(id)) continue;
        const RoadSpan span = drivableSpan(*geo.road(id));
        const Steps steps{int(next_.size()), std::max(1, int((span.s1 - span.s0) / kStep)), span};
        next_.resize(next_.size() + size_t(laneCount(road->profile) * steps.count));
        roads_.emplace(id, steps);
    }
    for (const auto& [id, steps] : roads_) lead(*map.road(id), steps);
}

int LaneWays::Steps::at(float s) const {
    const float length = std::max(span.s1 - span.s0, 0.01f);
    return std::clamp(int((s - span.s0) / length * float(count)), 0, count - 1);
}

bool LaneWays::open(const Road& road, int lane, float s) { return laneOpen(road.profile.laneWidthAt(lane, s)); }

LaneSpot LaneWays::spot(const Road& road, int lane, float s) const {
    const CurveSample at = geo_.road(road.id)->curve.at(s);
    const Lane& driven = road.profile.lanes[lane];
    return {road.id, lane, driven.type, at.pos + road.profile.laneMiddle(lane, s) * at.side, float(drivenWay(driven)) * at.dir};
}

std::vector<LaneSpot> LaneWays::spots() const {
    std::vector<LaneSpot> found;
    for (const auto& [id, steps] : roads_) {
        const Road& road = *map_.road(id);
        const float s = steps.station(steps.count / 2);
        for (int lane = 0; lane < laneCount(road.profile); ++lane)
            if (drivenWay(road.profile.lanes[lane]) && open(road, lane, s)) found.push_back(spot(road, lane, s));
    }
    return found;
}

// On along the lane, into the lanes beside it, and through the node at the road's end.
void LaneWays::lead(const Road& road, const Steps& steps) {
    for (int lane = 0; lane < laneCount(road.profile); ++lane) {
        const int way = drivenWay(road.profile.lanes[lane]);
        for (int step = 0; way && step < steps.count; ++step) {
            const float s = steps.station(step);
            if (!open(road, lane, s)) continue;
            std::vector<int>& next = next_[steps.of(lane, step)];
            const int on = step + way;
            if (on < 0 || on >= steps.count)
                leave(road, lane, next);
            else if (open(road, lane, steps.station(on)))
                next.push_back(steps.of(lane, on));
            for (const int side : {-1, 1}) {
                const int beside = nextOpenLane(road.profile, lane, side, s);
                if (beside >= 0 && router_.mayChangeLane(road.id, lane, beside, s)) next.push_back(steps.of(beside, step));
            }
        }
    }
}

// Turning back where a road ends is no way on: on a larger map it would lead anywhere.
void LaneWays::leave(const Road& road, int lane, std::vector<int>& next) {
    const int way = drivenWay(road.profile.lanes[lane]);
    if (map_.degree(way > 0 ? road.b : road.a) == 1) return;
    for (const LaneNext& on : router_.next({road.id, lane, way})) {
        const auto steps = roads_.find(on.way.road);
        if (steps != roads_.end()) next.push_back(steps->second.of(on.way.lane, on.way.dir > 0 ? 0 : steps->second.count - 1));
    }
}

int LaneWays::find(const LaneSpot& wanted) const {
    constexpr float kNear = 3, kOtherRoad = 0.5f;  // m: another road beside it is no better than its own
    constexpr float kSameWay = 0.5f;               // cosine
    int best = -1;
    float nearest = kNear;
    for (const auto& [id, steps] : roads_) {
        const Road& road = *map_.road(id);
        const RoadGeo& geo = *geo_.road(id);
        if (!touch({inPlan(geo.boundsMin) - kNear, inPlan(geo.boundsMax) + kNear}, {inPlan(wanted.pos), inPlan(wanted.pos)}))
            continue;
        const float s = geo.curve.closest(wanted.pos);
        for (int lane = 0; lane < laneCount(road.profile); ++lane) {
            const Lane& driven = road.profile.lanes[lane];
            if (driven.type != wanted.type || !drivenWay(driven) || !open(road, lane, s)) continue;
            const LaneSpot here = spot(road, lane, s);
            const float away = glm::distance(here.pos, wanted.pos) + (id == wanted.road ? 0 : kOtherRoad);
            if (glm::dot(here.heading, wanted.heading) < kSameWay || away >= nearest) continue;
            nearest = away;
            best = steps.of(lane, steps.at(s));
        }
    }
    return best;
}

std::vector<bool> LaneWays::from(int step) const {
    std::vector<bool> seen(next_.size());
    std::vector<int> open{step};
    seen[step] = true;
    while (!open.empty()) {
        const int at = open.back();
        open.pop_back();
        for (const int next : next_[at]) {
            if (seen[next]) continue;
            seen[next] = true;
            open.push_back(next);
        }
    }
    return seen;
}

std::vector<LaneWays::Reach> LaneWays::reach(const std::vector<LaneSpot>& spots) const {
    std::vector<int> steps;
    for (const LaneSpot& each : spots) steps.push_back(find(each));
    std::vector<Reach> found(spots.size());
    for (size_t i = 0; i < spots.size(); ++i) {
        found[i].there = steps[i] >= 0;
        found[i].others.resize(spots.size());
        if (!found[i].there) continue;
        const std::vector<bool> seen = from(steps[i]);
        for (size_t j = 0; j < spots.size(); ++j) found[i].others[j] = steps[j] >= 0 && seen[steps[j]];
    }
    return found;
}
