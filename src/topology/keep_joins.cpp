#include "topology/keep_joins.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "model/move_stations.h"
#include "model/network.h"
#include "topology/gores.h"
#include "topology/lane_joins.h"
#include "topology/lane_operations.h"

namespace {

constexpr float kSame = 0.0001f;  // m

const EndEase& easeAt(const Road& road, uint32_t node) { return road.a == node ? road.profile.easeA : road.profile.easeB; }

// Two ends that are both eased would push each other along forever: one follows, the other stays.
bool follows(const Network& map, const Node& node, const Road& road) {
    if (road.id == node.trunk) return true;
    const std::vector<uint32_t> roads = map.roadsAt(node.id);
    return std::none_of(roads.begin(), roads.end(), [&](uint32_t id) {
        const bool leads = node.split ? id == node.trunk : id < road.id;
        return leads && easeAt(*map.road(id), node.id).active();
    });
}

// The ease ends with the road, whatever its length is now.
void moveEaseToEnd(const Network& map, const Road& road, EndEase& ease) { ease.a = map.roadCurve(road).length - ease.len; }

// The roads that were given a new profile, with the one they had.
using Changes = std::map<uint32_t, Profile>;

void store(Road& road, Profile&& profile, Changes& changes) {
    changes.try_emplace(road.id, std::exchange(road.profile, std::move(profile)));
}

float largestMove(const EndEase& ease) {
    float largest = 0;
    for (const float d : ease.d) largest = std::max(largest, std::abs(d));
    return largest;
}

// m for an ease whose lanes have farther to go than before: as gentle as it was, or as a new one would be.
float longerEase(const EndEase& now, float before, float after) {
    const float asGentle = before > 0 ? now.len * after / before : INFINITY;
    return std::max(now.len, std::min(asGentle, standardTaper(after)));
}

// m by which an ease moves a boundary farther or less far than another one.
float difference(const EndEase& a, const EndEase& b) {
    float largest = 0;
    for (size_t i = 0; i < std::min(a.d.size(), b.d.size()); ++i) largest = std::max(largest, std::abs(a.d[i] - b.d[i]));
    return largest;
}

// Lines up the road's end again, with an ease of that length. What lay in line stays as it is. Else its lanes go on in those that
// they were lined up with: of the two ways to pair them, it is the one that moves them less.
bool lineUpAgain(const Network& map, uint32_t node, const Road& road, float length, Profile& eased) {
    const auto easeOf = [&](const Profile& profile) -> const EndEase& { return road.a == node ? profile.easeA : profile.easeB; };
    const EndEase& now = easeAt(road, node);
    if (!easeJoin(map, node, road.id, length, LanePairing::Nearest, false, eased)) return false;
    const float moved = difference(easeOf(eased), now);
    if (moved < kSame) return true;
    Profile other;
    if (easeJoin(map, node, road.id, length, LanePairing::SameWayFirst, false, other) &&
        difference(easeOf(other), now) < moved - kSame)
        eased = std::move(other);
    return true;
}

void keepJoin(const Network& map, Road& road, bool endB, Changes& changes) {
    const Node* node = map.node(endB ? road.b : road.a);
    const auto easeOf = [endB](Profile& profile) -> EndEase& { return endB ? profile.easeB : profile.easeA; };
    const EndEase& now = easeOf(road.profile);
    if (!node || !now.active() || road.a == road.b) return;

    Profile eased = road.profile;
    if (!follows(map, *node, road)) {
        if (endB) moveEaseToEnd(map, road, easeOf(eased));
    } else if (!lineUpAgain(map, node->id, road, now.len, eased)) {
        return;
    } else {
        constexpr float kFarther = 0.1f;  // m
        const float before = largestMove(now), after = largestMove(easeOf(eased));
        if (after > before + kFarther) lineUpAgain(map, node->id, road, longerEase(now, before, after), eased);
    }
    if (!sameEase(now, easeOf(eased))) store(road, std::move(eased), changes);
}

bool hasGore(const Network& map, const Node& node) {
    if (!node.split) return false;
    const std::vector<uint32_t> roads = map.roadsAt(node.id);
    return std::any_of(roads.begin(), roads.end(),
                       [&](uint32_t id) { return id != node.trunk && easeAt(*map.road(id), node.id).gore > 0; });
}

// Whether two profiles that differ only in their edge keys have the same ones.
bool sameKeys(const Profile& a, const Profile& b) {
    const auto sameKey = [](const EdgeKey& x, const EdgeKey& y) {
        return x.shape == y.shape && std::abs(x.s - y.s) < kSame && std::abs(x.offset - y.offset) < kSame;
    };
    return std::equal(a.shape.begin(), a.shape.end(), b.shape.begin(), b.shape.end(),
                      [&](const auto& x, const auto& y) { return std::equal(x.begin(), x.end(), y.begin(), y.end(), sameKey); });
}

void keepGore(Network& map, uint32_t node, Changes& changes) {
    GorePlan plan;
    if (!planGore(map, node, false, plan)) return;
    const auto keep = [&](uint32_t id, Profile& planned) {
        Road& road = *map.road(id);
        if (!sameKeys(road.profile, planned)) store(road, std::move(planned), changes);
    };
    keep(plan.left.road, plan.leftProfile);
    keep(plan.right.road, plan.rightProfile);
}

// An edit bends the roads at its nodes, and so moves their far ends too.
std::unordered_set<uint32_t> withNeighbours(const Network& map, const std::unordered_set<uint32_t>& nodes) {
    std::unordered_set<uint32_t> result = nodes;
    for (const uint32_t node : nodes)
        for (const uint32_t id : map.roadsAt(node)) result.insert({map.road(id)->a, map.road(id)->b});
    return result;
}

// Lines up what has a join or gore at one of these nodes; everywhere without them.
Changes lineUp(Network& map, const std::unordered_set<uint32_t>* nodes) {
    const auto concerned = [&](uint32_t node) { return !nodes || nodes->contains(node); };
    Changes changes;
    for (Road& road : map.roads)
        for (const bool endB : {false, true})
            if (concerned(endB ? road.b : road.a)) keepJoin(map, road, endB, changes);
    for (const Node& node : map.nodes)
        if (concerned(node.id) && hasGore(map, node)) keepGore(map, node.id, changes);

    // On a short road the gores of both ends may overwrite each other and come out as they were.
    std::erase_if(changes, [&](const auto& change) {
        const Profile &before = change.second, &now = map.road(change.first)->profile;
        return sameKeys(before, now) && sameEase(before.easeA, now.easeA) && sameEase(before.easeB, now.easeB);
    });
    return changes;
}

}  // namespace

std::vector<uint32_t> keepJoins(Network& map, const std::unordered_set<uint32_t>* edited) {
    const bool kept = std::any_of(map.roads.begin(), map.roads.end(), [](const Road& road) {
        const auto isKept = [](const EndEase& ease) { return ease.active() || ease.gore > 0; };
        return isKept(road.profile.easeA) || isKept(road.profile.easeB);
    });
    if (!kept) return {};

    const Network::IndexScope scope(map);  // only profiles change, no road's ends
    std::unordered_set<uint32_t> near = edited ? withNeighbours(map, *edited) : std::unordered_set<uint32_t>{};
    Changes all;
    constexpr int kMostPasses = 10;  // lanes that were lined up can move the next join
    for (int pass = 0; pass < kMostPasses; ++pass) {
        Changes changes = lineUp(map, edited || pass > 0 ? &near : nullptr);
        if (changes.empty()) break;
        near.clear();
        for (const auto& [id, before] : changes) near.insert({map.road(id)->a, map.road(id)->b});
        all.merge(changes);  // the profile that a road had first stays
    }
    followShiftedLanes(map, all);
    std::vector<uint32_t> roads;
    for (const auto& [id, before] : all) roads.push_back(id);
    return roads;
}
