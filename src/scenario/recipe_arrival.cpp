#include "scenario/recipe_arrival.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "model/plane.h"
#include "scenario/lane_room.h"
#include "topology/lane_router.h"

namespace {

constexpr float kFromNode = 3;  // m that it starts after the node before
constexpr float kSlowest = 5;   // m/s
constexpr size_t kMostRoads = 20;

// A lane on the way to the ego's node.
struct Stage {
    LaneWay way;
    RoadSpan span;
    float toNext = 0;  // m through the node beyond it

    float length() const { return span.s1 - span.s0; }
    float at(float driven) const { return way.dir > 0 ? span.s0 + driven : span.s1 - driven; }
};

// How a lane leads into the first one of the way so far; nothing when it does not.
std::optional<LaneNext> leadsInto(const LaneRouter& router, const LaneWay& from, const LaneWay& to) {
    for (LaneNext& next : router.next(from))
        if (next.way == to) return std::move(next);
    return {};
}

// The lane before the way so far: one that leads straight into it, else the longest. None that would come by the ego.
std::optional<Stage> stageBefore(const Recipe& recipe, const LaneRouter& router, const std::vector<Stage>& stages) {
    const LaneWay& way = stages.back().way;
    const Road& road = *recipe.map.road(way.road);
    const uint32_t node = way.dir > 0 ? road.a : road.b;
    std::optional<Stage> best;
    std::pair<bool, float> bestRank;  // straight on, m
    for (const uint32_t id : recipe.map.roadsAt(node)) {
        const auto isDriven = [&](const Stage& stage) { return stage.way.road == id; };
        const RoadGeo* entry = recipe.geo.road(id);
        if (!entry || id == recipe.road.id || std::any_of(stages.begin(), stages.end(), isDriven)) continue;
        const Profile& profile = recipe.map.road(id)->profile;
        const int dir = recipe.map.road(id)->b == node ? 1 : -1;
        for (int lane = 0; lane < laneCount(profile); ++lane) {
            Stage stage{{id, lane, dir}, drivableSpan(*entry)};
            if (profile.lanes[lane].dir != dir || !roomInLane(profile, lane, stage.at(0))) continue;
            if (openAhead(profile, lane, stage.at(0), dir, stage.length()) < stage.length()) continue;
            const std::optional<LaneNext> next = leadsInto(router, stage.way, way);
            const std::pair rank(next && next->kind == kTurnStraight, stage.length());
            if (!next || (best && rank <= bestRank)) continue;
            stage.toNext = lengthOf(next->path);
            best = stage;
            bestRank = rank;
        }
    }
    return best;
}

// Where on the first stage it starts, and the m from there to the ego's node.
struct Start {
    float driven = 0, distance = 0;
};

// Adds the stages before until the distance fits in. What cannot be had exactly is as near to it as possible.
Start findStart(const Recipe& recipe, std::vector<Stage>& stages, float distance) {
    float whole = stages[0].length();  // m from the first stage's beginning to the node
    if (distance > whole - kFromNode) {
        const LaneRouter router(recipe.map, recipe.geo);
        while (distance > whole - kFromNode && stages.size() < kMostRoads) {
            const std::optional<Stage> before = stageBefore(recipe, router, stages);
            if (!before) break;
            whole += before->length() + before->toNext;
            stages.push_back(*before);
        }
    }
    const Stage& first = stages.back();
    const Profile& profile = recipe.map.road(first.way.road)->profile;
    float driven = std::max(whole - distance, std::min(kFromNode, first.length() / 2));
    while (driven < first.length() && !roomInLane(profile, first.way.lane, first.at(driven))) ++driven;  // its lane opens there
    if (driven <= first.length()) return {driven, whole - driven};

    // Nobody can start in the middle of a junction: either before it, or beyond it.
    const float before = whole - first.length(), beyond = before - first.toNext - kFromNode;
    if (before * beyond < distance * distance) return {first.length(), before};
    stages.pop_back();
    return {kFromNode, beyond};
}

}  // namespace

bool addArrival(Recipe& recipe, const Arrival& arrival, float distance, float speed) {
    const LaneWay last{arrival.end.road, arrival.lane, arrival.end.end == 1 ? 1 : -1};
    std::vector<Stage> stages{{last, drivableSpan(*recipe.geo.road(last.road))}};
    const Start start = findStart(recipe, stages, std::max(distance, 1.f));
    recipe.secondBest |= stages.size() > 1 || start.distance < distance;
    speed *= (start.distance + arrival.beyond) / (std::max(distance, 1.f) + arrival.beyond);
    if (!recipe.need(speed >= kSlowest, "The crossing road is too short.")) return false;

    const Stage& first = stages.back();
    ScenarioActor& actor =
        recipe.addActorOn(*recipe.map.road(first.way.road), arrival.name, first.way.lane, first.at(start.driven), speed);
    if (stages.size() == 1) {
        if (arrival.move) recipe.takeRoad(kOther, arrival.move->toRoad);
        return true;
    }
    constexpr float kIntoRoad = 10;  // m
    for (size_t i = stages.size() - 1; i-- > 0;) {
        const Stage& stage = stages[i];
        actor.route.push_back({stage.way.road, stage.way.lane, stage.at(std::min(kIntoRoad, stage.length() / 2)), 0});
    }
    if (const LaneMove* move = arrival.move) {
        const Stage onto{{move->toRoad, move->toLane, move->toEnd == 1 ? -1 : 1}, drivableSpan(*recipe.geo.road(move->toRoad))};
        actor.route.push_back({onto.way.road, onto.way.lane, onto.at(std::min(kIntoRoad, onto.length() / 2)), 0});
    }
    return true;
}
