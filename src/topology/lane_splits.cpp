#include "topology/lane_splits.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/trigonometric.hpp>
#include <optional>

#include "model/carriageway.h"
#include "model/plane.h"
#include "topology/branches.h"
#include "topology/gores.h"
#include "topology/lane_joins.h"
#include "topology/lane_operations.h"

namespace {

constexpr float kLookAhead = 20;                         // m into a road, where its direction is taken
constexpr float kShortestRoad = 15;                      // m, shorter ones have no room for lanes that move
constexpr float kOpen = 1;                               // m: narrower lanes begin or end elsewhere
const float kStraightOn = std::cos(glm::radians(35.f));  // between the trunk's direction and each branch's

// One of the three roads. Everything is seen by who leaves the trunk for the branches.
struct Arm {
    uint32_t road = 0;
    EndAt end;
    bool withRoad = true;    // the road runs that way, too
    glm::vec2 dir{0};        // into the road
    std::vector<int> lanes;  // that traffic drives in, from left to right
    std::vector<int> ways;   // of these: +1 onwards, -1 towards the trunk

    const Profile& profile() const { return end.road->profile; }
    // m to the right of the road's end, of the lane's middle
    float centre(int first, int last) const {
        const std::vector<float> edges = edgesAt(profile(), end.s);
        const float middle = (edges[std::min(first, last)] + edges[std::max(first, last) + 1]) / 2;
        return withRoad ? middle : -middle;
    }
    float centre() const { return centre(lanes.front(), lanes.back()); }
};

// Sets which way round the arm is seen.
void face(Arm& arm, bool withRoad) {
    arm.withRoad = withRoad;
    arm.lanes.clear();
    arm.ways.clear();
    const std::vector<Lane>& lanes = arm.profile().lanes;
    const std::vector<float> edges = edgesAt(arm.profile(), arm.end.s);
    for (int i = 0; i < static_cast<int>(lanes.size()); ++i)
        if (trafficLane(lanes[i]) && lanes[i].dir != 0 && edges[i + 1] - edges[i] >= kOpen) arm.lanes.push_back(i);
    if (!withRoad) std::reverse(arm.lanes.begin(), arm.lanes.end());
    for (const int lane : arm.lanes) arm.ways.push_back(withRoad ? lanes[lane].dir : -lanes[lane].dir);
}

std::optional<Arm> armAt(const Network& map, uint32_t road, uint32_t node) {
    const Road& found = *map.road(road);
    if (found.a == found.b) return {};
    Arm arm;
    arm.road = road;
    arm.end = endAt(map, found, node);
    const float length = arm.end.curve.length;
    if (length < kShortestRoad) return {};
    const glm::vec3 ahead = arm.end.curve.at(arm.end.station(std::min(kLookAhead, length / 2))).pos;
    arm.dir = glm::normalize(inPlan(ahead - arm.end.sample.pos));
    return arm;
}

// The roads at a node that could be a lane split: the branches in the order in which they leave the trunk.
struct Fork {
    Arm trunk, left, right;
};

// Two branches can run side by side for a while: their order is taken where they are apart.
bool liesLeft(const Arm& a, const Arm& b) {
    constexpr float kApart = 2, kFarthest = 200;  // m
    for (float ahead = kLookAhead;; ahead *= 2) {
        const auto at = [&](const Arm& arm) {
            return inPlan(arm.end.curve.at(arm.end.station(std::min(ahead, arm.end.curve.length))).pos);
        };
        const glm::vec2 between = at(b) - at(a), along = a.dir + b.dir;
        const float aside = cross(along, between) / glm::length(along);
        if (std::abs(aside) > kApart || ahead > kFarthest) return aside > 0;
    }
}

std::optional<Fork> forkAt(const Network& map, uint32_t nodeId) {
    const Node* node = map.node(nodeId);
    const std::vector<uint32_t> roads = map.roadsAt(nodeId);
    if (!node || node->manualLinks || !node->banned.empty() || roads.size() != 3) return {};
    if (node->control == JunctionControl::Signals || node->control == JunctionControl::Roundabout) return {};
    std::vector<Arm> arms;
    for (const uint32_t road : roads) {
        std::optional<Arm> arm = armAt(map, road, nodeId);
        if (!arm) return {};
        arms.push_back(std::move(*arm));
    }
    for (int i = 0; i < 3; ++i) {
        Arm &trunk = arms[i], &first = arms[(i + 1) % 3], &second = arms[(i + 2) % 3];
        const bool straightOn = glm::dot(-trunk.dir, first.dir) >= kStraightOn && glm::dot(-trunk.dir, second.dir) >= kStraightOn;
        if (node->split ? trunk.road != node->trunk : !straightOn) continue;
        Fork fork{trunk, first, second};
        if (!liesLeft(first, second)) std::swap(fork.left, fork.right);
        face(fork.trunk, !fork.trunk.end.atA);
        face(fork.left, fork.left.end.atA);
        face(fork.right, fork.right.end.atA);
        if (fork.trunk.lanes.empty() || fork.left.lanes.empty() || fork.right.lanes.empty()) return {};
        return fork;
    }
    return {};
}

bool sameWay(const std::vector<int>& ways, int way) {
    return std::all_of(ways.begin(), ways.end(), [way](int other) { return other == way; });
}

// How many lanes a one-way trunk lacks for both branches to have their own; 0 where it would get none.
int missingLanes(const Fork& fork) {
    const int way = fork.trunk.ways.front();
    for (const Arm* arm : {&fork.trunk, &fork.left, &fork.right})
        if (!sameWay(arm->ways, way)) return 0;
    const size_t wanted = fork.left.lanes.size() + fork.right.lanes.size(), there = fork.trunk.lanes.size();
    const size_t ramp = std::min(fork.left.lanes.size(), fork.right.lanes.size());
    return wanted > there && wanted - there <= ramp ? static_cast<int>(wanted - there) : 0;
}

// On which side of the trunk the ramp leaves or joins: the branch with fewer lanes, else the one that turns away.
int rampSide(const Fork& fork) {
    const size_t left = fork.left.lanes.size(), right = fork.right.lanes.size();
    if (left != right) return left < right ? -1 : 1;
    return glm::dot(-fork.trunk.dir, fork.left.dir) < glm::dot(-fork.trunk.dir, fork.right.dir) ? -1 : 1;
}

// Gives the trunk lanes for the ramp beside the gore. False without room.
bool addRampLanes(Network& map, const Fork& fork, int count) {
    constexpr float kLongest = 150, kLongestInTown = 50, kShortest = 30;  // m, with the taper
    constexpr float kShare = 0.45f;                                       // of the trunk: its other end may need as much
    const Profile& profile = fork.trunk.profile();
    const float roadLength = fork.trunk.end.curve.length;
    const float length = std::min(hasSidewalk(profile) ? kLongestInTown : kLongest, kShare * roadLength);
    const int seenSide = rampSide(fork), side = fork.trunk.withRoad ? seenSide : -seenSide;
    int lane = seenSide < 0 ? fork.trunk.lanes.front() : fork.trunk.lanes.back();
    const float taper = std::min(standardTaper(profile.lanes[lane].width), 0.5f * length);
    const bool atA = fork.trunk.end.atA;
    const float from = atA ? 0 : roadLength - length, to = atA ? length : roadLength;
    if (length < kShortest || taperBetween(profile, from, to) || !fullWidth(profile, lane, from, to)) return false;

    map.editLanes(fork.trunk.road, [&](Profile& lanes) {
        int first, last;
        insertBeside(lanes, lane, side, count, first, last);
        collapseLanes(lanes, first, last, side, atA ? length - taper : from, taper, !atA);
    });
    return true;
}

// Of a divided road that has more lanes than the undivided one, those next to the gore open or run out beside it.
void closeExtraLanes(Network& map, const Arm& arm, int side, size_t wanted) {
    const int extra = static_cast<int>(arm.lanes.size() - wanted);
    if (extra <= 0) return;
    Profile& profile = map.road(arm.road)->profile;
    const int outer = side > 0 ? arm.lanes.back() : arm.lanes.front();  // the lane at the gore
    const int inner = side > 0 ? arm.lanes[arm.lanes.size() - extra] : arm.lanes[extra - 1];
    const float roadLength = arm.end.curve.length;
    const float taper = std::min(extra * standardTaper(profile.lanes[outer].width), 0.4f * roadLength);
    const float before = std::min(0.2f * roadLength, 10.f);  // m, in which the branches part
    const bool atA = arm.end.atA;
    collapseLanes(profile, std::min(outer, inner), std::max(outer, inner), arm.withRoad ? side : -side,
                  atA ? before : roadLength - before - taper, taper, atA);
}

// Whether every lane of the trunk goes on in one of the branches.
bool lanesGoOn(const Fork& fork) {
    std::vector<int> ways = fork.left.ways;
    ways.insert(ways.end(), fork.right.ways.begin(), fork.right.ways.end());
    return ways == fork.trunk.ways;
}

// The two halves of a divided road, each with at least the lanes that the undivided one has in its direction.
bool divides(const Fork& fork, size_t& lefts) {
    const int left = fork.left.ways.front(), right = fork.right.ways.front();
    if (left == right || !sameWay(fork.left.ways, left) || !sameWay(fork.right.ways, right)) return false;
    const std::vector<int>& ways = fork.trunk.ways;
    lefts = std::find(ways.begin(), ways.end(), right) - ways.begin();
    if (lefts == 0 || lefts == ways.size() || !sameWay({ways.begin() + lefts, ways.end()}, right)) return false;
    return lefts <= fork.left.lanes.size() && ways.size() - lefts <= fork.right.lanes.size();
}

// Draws in what faces the other branch at the gore. Before that, its sidewalk would seem to continue lanes of the trunk.
void narrowFacingLanes(Network& map, uint32_t split) {
    GorePlan plan;
    if (!planGore(map, split, false, plan)) return;
    map.road(plan.left.road)->profile = std::move(plan.leftProfile);
    map.road(plan.right.road)->profile = std::move(plan.rightProfile);
}

// Whether each traffic lane at the end of the trunk has just one lane of a branch before it, which runs the same way.
bool lanesMeet(const Network& map, uint32_t nodeId, const Fork& fork) {
    constexpr float kSamePlace = 0.5f;  // m
    struct Place {
        glm::vec2 centre;
        bool towardsNode;
    };
    const auto placesAt = [&](uint32_t id) {
        const Road& road = *map.road(id);
        const EndAt end = endAt(map, road, nodeId);
        const std::vector<float> edges = edgesAt(road.profile, end.s);
        std::vector<Place> places;
        for (int i = 0; i < laneCount(road.profile); ++i) {
            const Lane& lane = road.profile.lanes[i];
            if (!trafficLane(lane) || edges[i + 1] - edges[i] < kOpen) continue;
            const glm::vec3 centre = end.sample.pos + end.sample.side * ((edges[i] + edges[i + 1]) / 2);
            places.push_back({inPlan(centre), (lane.dir > 0) != end.atA});
        }
        return places;
    };
    std::vector<Place> beyond = placesAt(fork.left.road);
    for (const Place& place : placesAt(fork.right.road)) beyond.push_back(place);
    const std::vector<Place> trunk = placesAt(fork.trunk.road);
    return trunk.size() == beyond.size() && std::all_of(trunk.begin(), trunk.end(), [&](const Place& lane) {
               return std::count_if(beyond.begin(), beyond.end(), [&](const Place& other) {
                          return other.towardsNode != lane.towardsNode && glm::distance(other.centre, lane.centre) < kSamePlace;
                      }) == 1;
           });
}

void shiftEnd(Road& road, uint32_t node, float shift) { (road.a == node ? road.offA : road.offB) = shift; }

}  // namespace

bool makeLaneSplit(Network& map, uint32_t nodeId) {
    std::optional<Fork> fork = forkAt(map, nodeId);
    if (!fork) return false;
    const uint32_t roads[] = {fork->trunk.road, fork->left.road, fork->right.road};
    const Road before[] = {*map.road(roads[0]), *map.road(roads[1]), *map.road(roads[2])};
    size_t lefts = fork->left.lanes.size();
    if (divides(*fork, lefts)) {
        closeExtraLanes(map, fork->left, 1, lefts);
        closeExtraLanes(map, fork->right, -1, fork->trunk.lanes.size() - lefts);
    } else if (!lanesGoOn(*fork)) {
        const int missing = missingLanes(*fork);
        if (!missing || !addRampLanes(map, *fork, missing)) return false;
        face(fork->trunk, fork->trunk.withRoad);
    }

    const auto centreOnTrunk = [&](size_t first, size_t last) {
        return fork->trunk.centre(fork->trunk.lanes[first], fork->trunk.lanes[last]);
    };
    const float left = centreOnTrunk(0, lefts - 1) - fork->left.centre();
    const float right = centreOnTrunk(lefts, fork->trunk.lanes.size() - 1) - fork->right.centre();
    Node& node = *map.node(nodeId);
    const bool wasSplit = node.split;
    node.split = true;
    node.trunk = fork->trunk.road;
    shiftEnd(*map.road(fork->left.road), nodeId, left);
    shiftEnd(*map.road(fork->right.road), nodeId, right);
    for (const uint32_t road : roads) clearEndPaint(*map.road(road), nodeId);
    narrowFacingLanes(map, nodeId);
    finishGore(map, nodeId, false);
    if (lanesMeet(map, nodeId, *fork)) return true;

    // Roads too short or too different to line up stay as they were.
    node.split = wasSplit;
    node.trunk = wasSplit ? fork->trunk.road : 0;
    for (int i = 0; i < 3; ++i) *map.road(roads[i]) = before[i];
    return false;
}

int makeLaneSplits(Network& map) {
    const Network::IndexScope scope(map);  // only profiles and ends change, no road's nodes
    int made = 0;
    for (size_t i = 0; i < map.nodes.size(); ++i) made += !map.nodes[i].split && makeLaneSplit(map, map.nodes[i].id);
    return made;
}
