#include "topology/movements.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <glm/geometric.hpp>

#include "model/country.h"
#include "support/lane_geometry.h"
#include "support/maps.h"

namespace {

constexpr float kDegree = 3.14159265f / 180;

// "1>3 straight" for the movement from the first road's lane into the third road, in the order of `nodeMoves`.
std::vector<std::string> told(const std::vector<LaneMove>& moves, const Network& map) {
    const auto place = [&](uint32_t id) {
        const auto road = std::find_if(map.roads.begin(), map.roads.end(), [&](const Road& r) { return r.id == id; });
        return std::to_string(road - map.roads.begin() + 1);
    };
    std::vector<std::string> texts;
    for (const LaneMove& move : moves) {
        const char* kind = move.kind == kTurnLeft    ? "left"
                           : move.kind == kTurnRight ? "right"
                           : move.kind == kTurnU     ? "back"
                                                     : "on";
        texts.push_back(place(move.fromRoad) + "." + std::to_string(move.fromLane) + " " + kind + " " + place(move.toRoad) + "." +
                        std::to_string(move.toLane) +
                        (move.legal     ? ""
                         : move.allowed ? " marked away"
                                        : " banned"));
    }
    return texts;
}

std::vector<std::string> movesOf(const Network& map, MoveSet wanted = MoveSet::Legal) {
    return told(nodeMoves(map, laneGeometry(map), map.nodes.front().id, wanted), map);
}

using Moves = std::vector<std::string>;

TEST(Movements, TurnsFollowTheAngle) {
    const struct {
        float degrees;
        uint8_t kind;
    } cases[] = {
        {0, kTurnStraight},   {29.9f, kTurnStraight}, {-29.9f, kTurnStraight}, {30.1f, kTurnRight}, {-30.1f, kTurnLeft},
        {154.9f, kTurnRight}, {-154.9f, kTurnLeft},   {155.1f, kTurnU},        {-179, kTurnU},
    };
    for (const float start : {0.0f, 100.0f, -170.0f})
        for (const auto& c : cases) {
            const auto bearing = [](float degrees) {
                return glm::vec3(std::sin(degrees * kDegree), 0, -std::cos(degrees * kDegree));
            };
            EXPECT_EQ(turnKind(bearing(start), bearing(start + c.degrees), false), c.kind) << start << " then " << c.degrees;
        }
    EXPECT_EQ(turnKind({1, 0, 0}, {1, 0, 0}, true), kTurnU);
}

TEST(Movements, OneLaneGoesEveryWayButBack) {
    Network map = crossingMap();
    for (Road& road : map.roads) road.profile = lanesProfile({-1, 1});
    const Moves fromWest = {"1.1 left 2.0", "1.1 on 3.0", "1.1 right 4.0"};
    const Moves all = movesOf(map);
    EXPECT_EQ(all.size(), 12u);
    EXPECT_EQ(Moves(all.begin(), all.begin() + 3), fromWest);
}

TEST(Movements, LanesShareTheTurnsAndLineUpWithTheExits) {
    // Roads 1, 2, 3, 4 come from west, north, east and south; all lanes of 1 run in, all others lead out.
    const struct {
        const char* what;
        int arms;
        std::vector<int> in, out;
        Moves moves;
    } cases[] = {
        {"the inner lane turns left, the outer one right",
         4,
         {1, 1},
         {-1, -1},
         {"1.0 left 2.1", "1.0 on 3.1", "1.1 on 3.0", "1.1 right 4.0"}},
        {"a lane that ends joins the inner one",
         4,
         {1, 1, 1},
         {-1, -1},
         {"1.0 left 2.1", "1.0 on 3.1", "1.1 on 3.1", "1.2 on 3.0", "1.2 right 4.0"}},
    };
    for (const auto& c : cases) {
        Network map = crossingMap(c.arms);
        for (Road& road : map.roads) road.profile = lanesProfile(road.id == map.roads[0].id ? c.in : c.out);
        EXPECT_EQ(movesOf(map), c.moves) << c.what;
    }
}

// Buses keep every way that they would have as cars.
TEST(Movements, CarsTurnFromAndIntoTheLaneBesideABusLane) {
    Network map = crossingMap();
    for (Road& road : map.roads) road.profile = lanesProfile({-1, -1, 1, 1});
    Moves expected = movesOf(map);
    for (const std::string more : {"1.2 right 4.1", "2.2 right 1.1", "3.2 right 2.1", "4.2 right 3.1"}) expected.push_back(more);
    for (Road& road : map.roads) road.profile.lanes.front().type = road.profile.lanes.back().type = LaneType::Bus;
    Moves found = movesOf(map);
    std::ranges::sort(expected);
    std::ranges::sort(found);
    EXPECT_EQ(found, expected);
    EXPECT_EQ(laneTurns(map, laneGeometry(map), map.nodes[0].id, map.roads[0].id, 2), kTurnLeft | kTurnStraight | kTurnRight);
    map.roads[0].profile.lanes[2].turns = kTurnStraight;  // set by hand, it stays
    EXPECT_EQ(std::ranges::count(movesOf(map), "1.2 right 4.1"), 0);
}

// Straight on the outer lanes lead into each other, beside a bay for turning as anywhere else.
TEST(Movements, AreMirroredWhereTrafficKeepsLeft) {
    using Way = std::array<int, 5>;
    const auto waysOf = [](const Network& map, bool inMirror) {
        std::vector<Way> ways;
        for (const LaneMove& move : nodeMoves(map, laneGeometry(map), map.nodes[0].id, MoveSet::WithIllegal)) {
            const auto lane = [&](uint32_t road, int i) { return inMirror ? laneCount(map.road(road)->profile) - 1 - i : i; };
            ways.push_back({int(move.fromRoad), lane(move.fromRoad, move.fromLane), int(move.toRoad),
                            lane(move.toRoad, move.toLane), inMirror ? swappedTurns(move.kind) : move.kind});
        }
        std::sort(ways.begin(), ways.end());
        return ways;
    };
    for (const int arms : {1, 3, 4, 5, 6, 8}) {
        for (const std::vector<int>& first : {std::vector{-1, 1, 1, 1}, {-1, -1, 1, 1}, {1, 1}, {1, 1, 1}}) {
            for (const std::vector<int>& others : {std::vector{-1, 1}, {-1, -1, 1}, {-1, -1, -1}, {-1, 1, 1}}) {
                Network map = crossingMap(arms);
                for (Road& road : map.roads) road.profile = lanesProfile(road.id == map.roads[0].id ? first : others);
                map.roads[0].profile.lanes.back().turns = kTurnRight;
                Network left = mirrored(map);
                left.roads[0].profile.lanes.front().turns = kTurnLeft;
                EXPECT_EQ(waysOf(map, false), waysOf(left, true))
                    << arms << " arms, " << first.size() << " and " << others.size() << " lanes";
            }
        }
    }
}

TEST(Movements, WithoutAWayOnTheMiddleLaneTurnsBothWays) {
    Network map = crossingMap();
    map.removeRoad(map.roads[2].id, true);  // from the west only north and south are left
    map.roads[0].profile = lanesProfile({1, 1, 1});
    map.roads[1].profile = map.roads[2].profile = lanesProfile({-1, -1});
    const Moves shared = {"1.0 left 2.1", "1.1 left 2.0", "1.1 right 3.1", "1.2 right 3.0"};
    EXPECT_EQ(movesOf(map), shared);

    map.roads[0].profile.lanes[0].turns = kTurnRight;  // one arrow set by hand: the others keep what they usually do
    const Moves marked = {"1.0 right 3.1", "1.2 right 3.0"};
    EXPECT_EQ(movesOf(map), marked);
}

TEST(Movements, EveryLaneFollowsTheOnlyWay) {
    Network map = crossingMap();
    map.removeRoad(map.roads[2].id, true);
    map.roads[0].profile = map.roads[2].profile = lanesProfile({1, 1});  // from west and south...
    map.roads[1].profile = lanesProfile({-1, -1});                       // ...all go north
    const Moves left = {"1.0 left 2.1", "1.1 left 2.0", "3.0 on 2.1", "3.1 on 2.0"};
    EXPECT_EQ(movesOf(map), left);
}

TEST(Movements, BansAndMarkingsAreFlaggedWhenAskedFor) {
    Network map = crossingMap();
    for (Road& road : map.roads) road.profile = lanesProfile(road.id == map.roads[0].id ? std::vector{1, 1} : std::vector{-1});
    Node& node = map.nodes.front();
    node.banned = {{map.roads[0].id, map.roads[2].id}};
    map.roads[0].profile.lanes[0].turns = kTurnStraight;
    map.roads[0].profile.lanes[1].turns = kTurnStraight | kTurnRight;
    EXPECT_EQ(movesOf(map), Moves{"1.1 right 4.0"});
    const Moves flagged = {"1.0 left 2.0 marked away", "1.0 on 3.0 banned", "1.1 on 3.0 banned", "1.1 right 4.0"};
    EXPECT_EQ(movesOf(map, MoveSet::WithIllegal), flagged);

    node.manualLinks = true;
    node.links = {{map.roads[0].id, map.roads[2].id, 1, 0}, {map.roads[0].id, 999, 0, 0}};
    EXPECT_EQ(movesOf(map), Moves{"1.1 on 3.0"}) << "links set by hand override bans; broken ones are left out";
    EXPECT_EQ(autoLinks(map, laneGeometry(map), node.id),
              (std::vector<Node::LaneLink>{{map.roads[0].id, map.roads[3].id, 1, 0}}));
}

TEST(Movements, OnlyADeadEndTurnsBack) {
    Network map;
    const uint32_t end = map.addNode({0, 0, 0}), west = map.addNode({-100, 0, 0});
    map.addRoad(west, end, lanesProfile({-1, 1}));
    EXPECT_EQ(movesOf(map), Moves{"1.1 back 1.0"});
}

TEST(Movements, ARoadMayMeetItselfAndLanesMayEndBeforeANode) {
    Network map;
    const uint32_t node = map.addNode({0, 0, 0});
    map.addRoad(node, node, lanesProfile({1, 1}));
    map.roads[0].ctrl = {{60, 0, -40}, {120, 0, 0}, {60, 0, 40}};
    const float length = map.roadCurve(map.roads[0]).length;
    map.roads[0].profile.shape = {{}, {}, {{0, 0}, {length, -3.5f}}};  // the outer lane closes towards end b
    const std::vector<RoadEnd> ends = roadEnds(map, laneGeometry(map), node);
    ASSERT_EQ(ends.size(), 2u);
    EXPECT_EQ(ends[0].end, 0);
    EXPECT_EQ(ends[0].outLanes, (std::vector{0, 1}));
    EXPECT_EQ(ends[1].end, 1);
    EXPECT_EQ(ends[1].inLanes, std::vector{0});
}

TEST(Movements, PathsLeadFromLaneToLane) {
    for (const char* country : {"", "GB"})
        for (const bool ring : {false, true}) {
            Network map = ring ? roundaboutMap() : crossingMap();
            map.country = country;
            const GeoCache geo = laneGeometry(map, 20);
            const std::vector<RoadEnd> ends = roadEnds(map, geo, map.nodes[0].id);
            for (const LaneMove& move : nodeMoves(map, geo, map.nodes[0].id)) {
                const auto end = [&](uint32_t road) {
                    return *std::find_if(ends.begin(), ends.end(), [&](const RoadEnd& e) { return e.road == road; });
                };
                EXPECT_EQ(move.path.front(), laneEndPoint(map, geo, end(move.fromRoad), move.fromLane));
                EXPECT_EQ(move.path.back(), laneEndPoint(map, geo, end(move.toRoad), move.toLane));
                if (!ring) continue;
                const size_t middle = move.path.size() / 2;                                 // on the ring
                const float turn = glm::cross(move.path[middle - 1], move.path[middle]).y;  // positive: anticlockwise from above
                EXPECT_EQ(turn > 0, map.country.empty());
            }
        }
}

// What was cut far from the node follows its road there, and neither jumps nor doubles back.
TEST(Movements, PathsFollowTheirRoadAndBendEvenly) {
    for (const bool ring : {false, true})
        for (const float trim : {8.f, 20.f, 45.f}) {
            const Network map = ring ? roundaboutMap() : crossingMap();
            for (const LaneMove& move : nodeMoves(map, laneGeometry(map, std::max(trim, ring ? 20.f : 0.f)), map.nodes[0].id))
                for (size_t k = 1; k + 1 < move.path.size(); ++k) {
                    const glm::vec3 before = move.path[k] - move.path[k - 1], after = move.path[k + 1] - move.path[k];
                    const float turn = std::acos(std::clamp(glm::dot(glm::normalize(before), glm::normalize(after)), -1.f, 1.f));
                    EXPECT_GT((glm::length(before) + glm::length(after)) / 2, 3 * turn) << "radius below 3 m, trim " << trim;
                }
        }
}

TEST(Movements, WaysOfOneRoadDoNotCrossWhereItForks) {
    const struct {
        std::vector<int> in, left, right;
        Moves moves;
    } cases[] = {
        {{1, 1}, {1, 1}, {1}, {"1.0 on 2.0", "1.1 on 2.1", "1.1 on 3.0"}},
        {{1, 1}, {1}, {1, 1}, {"1.0 on 2.0", "1.0 on 3.0", "1.1 on 3.1"}},
        {{1, 1}, {1}, {1}, {"1.0 on 2.0", "1.1 on 3.0"}},
        {{1}, {1}, {1}, {"1.0 on 2.0", "1.0 on 3.0"}},
    };
    for (const auto& c : cases) {
        Network map;
        const uint32_t node = map.addNode({0, 0, 0});
        map.addRoad(map.addNode({-100, 0, 0}), node, lanesProfile(c.in));
        map.addRoad(node, map.addNode({100, 0, -20}), lanesProfile(c.left));
        map.addRoad(node, map.addNode({100, 0, 20}), lanesProfile(c.right));
        EXPECT_EQ(movesOf(map), c.moves);
    }
}

// On a roundabout the exit beside the entry is the way back of a divided road.
TEST(Movements, ASharpExitIsTakenWhereThereIsNoOther) {
    for (const bool ring : {false, true}) {
        Network map;
        const uint32_t node = map.addNode({0, 0, 0});
        map.nodes[0].control = ring ? JunctionControl::Roundabout : JunctionControl::Priority;
        map.addRoad(map.addNode({-100, 0, 5}), node, lanesProfile({1}));
        map.addRoad(node, map.addNode({-100, 0, -5}), lanesProfile({1}));
        map.addRoad(map.addNode({100, 0, 0}), node, lanesProfile({1}));
        const Moves fromBoth = {ring ? "1.0 left 2.0" : "1.0 back 2.0", "3.0 on 2.0"};
        EXPECT_EQ(movesOf(map), fromBoth);
        map.addRoad(node, map.addNode({0, 0, 100}), lanesProfile({1}));
        EXPECT_EQ(movesOf(map).size(), ring ? 4u : 3u);
    }
}

TEST(Movements, LaneSplitsHaveNone) {
    const Network map = splitMap();
    EXPECT_TRUE(movesOf(map, MoveSet::WithIllegal).empty());
    EXPECT_EQ(roadEnds(map, laneGeometry(map), map.nodes[0].id).size(), 3u);
}

}  // namespace
