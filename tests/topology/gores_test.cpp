#include "topology/gores.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "document/map_file.h"
#include "support/maps.h"
#include "support/source_file.h"
#include "topology/keep_joins.h"
#include "topology/ramps.h"

namespace {

void addEdge(Profile& profile, bool onRight, LaneType type, float width) {
    const int at = onRight ? int(profile.lanes.size()) : 0;
    profile.insertLane(at, {.type = type, .width = width}, Marking::None);
    profile.offset += (onRight ? 0.5f : -0.5f) * width;
}

// A split whose branches face each other with edge lanes of these widths.
Network facingSplit(float leftEdge, float rightEdge) {
    Network map = splitMap();
    if (leftEdge > 0) addEdge(map.roads[1].profile, true, LaneType::Verge, leftEdge);
    if (rightEdge > 0) addEdge(map.roads[2].profile, false, LaneType::Sidewalk, rightEdge);
    return map;
}

// A street that a road of these lanes leaves in the middle. Returns that road.
uint32_t splitStreet(Network& map, const char* branchLanes) {
    const uint32_t street = map.addRoad(map.addNode({0, 0, 0}), map.addNode({500, 0, 0}), builtinProfile("2-lane street"));
    const uint32_t branch = addRampRoad(map, street, 2, 250, {.kind = RampSpec::Kind::Split});
    if (branch) map.road(branch)->profile = builtinProfile(branchLanes);
    return branch;
}

float gap(const Network& map, float distance) {
    GoreSide left, right;
    goreSides(map, map.nodes[0].id, left, right);
    const auto inner = [&](GoreSide& branch) {
        facingLanes(branch, branch.end.road->profile);
        const CurveSample at = branch.end.curve.at(distance);
        return at.pos + at.side * branch.end.road->profile.edge(branch.inner, distance);
    };
    return glm::distance(inner(left), inner(right));
}

}  // namespace

TEST(Gores, FacingLanesShareTheGapByTheirWidths) {
    Network map = facingSplit(1, 3);
    const uint32_t node = map.nodes[0].id;
    EXPECT_GT(goreMismatch(map, node), 0.9f);
    ASSERT_TRUE(blendGore(map, node, false));
    keepJoins(map);
    EXPECT_NEAR(goreMismatch(map, node), 0, 0.01f);
    EXPECT_TRUE(keepJoins(map).empty()) << "nothing changed since";

    const Profile &left = map.roads[1].profile, &right = map.roads[2].profile;
    for (const float distance : {0.f, 6.f, 12.f, 20.f}) {
        const float verge = left.laneWidthAt(1, distance), walk = right.laneWidthAt(0, distance);
        EXPECT_NEAR(verge + walk, std::min(gap(map, distance), 4.f), 0.3f) << distance;
        EXPECT_NEAR(walk, 3 * verge, 0.05f) << distance;
    }
    EXPECT_NEAR(left.laneWidthAt(1, 90), 1, 1e-3f);
    EXPECT_NEAR(right.laneWidthAt(0, 90), 3, 1e-3f);
}

TEST(Gores, CopiesTheEdgeOfOneSide) {
    Network map = facingSplit(2, 0);
    const uint32_t node = map.nodes[0].id;
    bool oneSided, plannable;
    goreMismatch(map, node, &oneSided, &plannable);
    EXPECT_TRUE(oneSided && plannable);

    Network alone = map;
    ASSERT_TRUE(blendGore(alone, node, false));
    EXPECT_EQ(alone.roads[2].profile.lanes.size(), map.roads[2].profile.lanes.size());

    const float drivenLeft = map.roads[2].profile.edge(0, 50);
    ASSERT_TRUE(blendGore(map, node, true));
    const Profile& copied = map.roads[2].profile;
    EXPECT_EQ(copied.lanes[0].type, LaneType::Verge);
    EXPECT_NEAR(copied.edge(1, 90), drivenLeft, 0.01f) << "the driven lanes stay";
    EXPECT_NEAR(copied.laneWidthAt(0, 90), 2, 1e-3f);
    goreMismatch(map, node, &oneSided);
    EXPECT_FALSE(oneSided);
}

// Lined up with the trunk, the wider road lies on the other side of the one beside it.
TEST(Gores, EachRoadKeepsItsOwnLanes) {
    Network map;
    const uint32_t branch = splitStreet(map, "Bus corridor");
    ASSERT_TRUE(branch);
    keepJoins(map);
    const uint32_t node = map.road(branch)->a;
    blendGore(map, node, true);
    EXPECT_EQ(map.road(branch)->profile.name, "Bus corridor");
    for (const Road& road : map.roads)
        EXPECT_EQ(road.profile.shape.size(), road.profile.shaped() ? road.profile.lanes.size() + 1 : 0);
}

TEST(Gores, TheRoadBesideKeepsItsLaneOnEitherSide) {
    Network right;
    const uint32_t branch = splitStreet(right, "Residential + parking");
    ASSERT_TRUE(branch);
    for (Network map : {right, mirrored(right)}) {
        const uint32_t node = map.road(branch)->a;
        ASSERT_TRUE(blendGore(map, node, true));
        for (const uint32_t id : map.roadsAt(node)) {
            if (id == branch || id == map.node(node)->trunk) continue;
            const Profile& rest = map.road(id)->profile;
            const auto lane = std::find_if(rest.lanes.begin(), rest.lanes.end(), trafficLane) - rest.lanes.begin();
            EXPECT_NEAR(rest.laneWidthAt(int(lane), 0), 3.5f, 0.01f);
        }
    }
}

// Other lanes lie over the ramp's until the road is lined up. They must not drive the ramp away.
TEST(Gores, OtherLanesOnTheRoadThatGoesOnLeaveTheRampAsItWas) {
    const struct {
        const char *street, *pasted;
        RampSpec::Kind kind;
        int lane;  // that the ramp leaves from
    } cases[] = {
        {"2-lane street", "Ramp 1-lane", RampSpec::Kind::Split, 2},
        {"Avenue 4-lane divided", "Ramp 1-lane", RampSpec::Kind::Exit, 5},
        {"Highway 3+3", "Avenue 4-lane divided", RampSpec::Kind::Exit, 9},
        {"Highway 3+3", "Bus corridor", RampSpec::Kind::Split, 9},
    };
    for (const auto& c : cases) {
        Network right;
        const uint32_t street = right.addRoad(right.addNode({0, 0, 0}), right.addNode({1000, 0, 0}), builtinProfile(c.street));
        const uint32_t ramp = addRampRoad(right, street, c.lane, 500, {.kind = c.kind});
        ASSERT_TRUE(ramp);
        for (Network map : {right, mirrored(right)}) {
            SCOPED_TRACE(testing::Message() << c.pasted << " on " << c.street);
            keepJoins(map);
            const uint32_t node = map.road(ramp)->a;
            const auto lane = [&] {
                const Profile& profile = map.road(ramp)->profile;
                const auto found = std::find_if(profile.lanes.begin(), profile.lanes.end(), trafficLane);
                const int i = static_cast<int>(found - profile.lanes.begin());
                return std::pair(profile.edge(i, 0), profile.edge(i + 1, 0));
            };
            const auto before = lane();
            for (const uint32_t id : map.roadsAt(node))
                if (id != ramp && id != map.node(node)->trunk) map.setLanes(id, builtinProfile(c.pasted));
            keepJoins(map);
            ASSERT_TRUE(blendGore(map, node, true));
            while (!keepJoins(map).empty()) {
            }
            EXPECT_NEAR(before.first, lane().first, 0.01f);
            EXPECT_NEAR(before.second, lane().second, 0.01f);
            EXPECT_NEAR(goreMismatch(map, node), 0, 0.01f);
        }
    }
}

// The ramp divides just before the gore, which gets shorter than it was.
TEST(Gores, AShorterOneLeavesTheRestOfTheRoadItsSidewalk) {
    Network map;
    const Profile street = builtinProfile("Residential + parking");
    const uint32_t road = map.addRoad(map.addNode({0, 0, 0}), map.addNode({1000, 0, 0}), street);
    const uint32_t ramp = addRampRoad(map, road, 3, 800, {.kind = RampSpec::Kind::Entrance});
    ASSERT_TRUE(ramp);
    const int lane = map.road(ramp)->profile.lanes[0].type == LaneType::Driving ? 0 : 1;
    ASSERT_TRUE(addRampRoad(map, ramp, lane, map.roadCurve(*map.road(ramp)).length - 35, {.kind = RampSpec::Kind::Split}));
    keepJoins(map);
    for (const float s : {0.f, 400.f, 760.f}) EXPECT_NEAR(map.road(road)->profile.laneWidthAt(5, s), 2, 0.01f) << s;
}

// The road ends before the gap is as wide as the sidewalks that face it.
TEST(Gores, OfAShortRampTaperBeyondTheGap) {
    for (const RampSpec::Kind kind : {RampSpec::Kind::Exit, RampSpec::Kind::Entrance}) {
        Network right;
        const Profile street = builtinProfile("Residential + parking");
        const uint32_t road = right.addRoad(right.addNode({0, 0, 0}), right.addNode({1000, 0, 0}), street);
        const uint32_t id = addRampRoad(right, road, 3, 500, {.kind = kind, .length = 60});
        ASSERT_TRUE(id);
        for (Network map : {right, mirrored(right)}) {
            keepJoins(map);
            const Profile& ramp = map.road(id)->profile;
            const float length = map.roadCurve(*map.road(id)).length;
            for (int lane = 0; lane < laneCount(ramp); ++lane) {
                for (float s = 0; s + 1 < length; ++s)
                    EXPECT_LT(std::abs(ramp.laneWidthAt(lane, s + 1) - ramp.laneWidthAt(lane, s)), 0.25f) << lane << " at " << s;
                EXPECT_NEAR(ramp.laneWidthAt(lane, kind == RampSpec::Kind::Exit ? length - 1 : 1), ramp.lanes[lane].width, 0.01f);
            }
        }
    }
}

TEST(Gores, TheRoadStaysBesideItWhenItsFarEdgeGoes) {
    Network map;
    const uint32_t road = map.addRoad(map.addNode({0, 0, 0}), map.addNode({1000, 0, 0}), builtinProfile("Highway 3+3"));
    const uint32_t ramp = addRampRoad(map, road, 9, 500, {});
    ASSERT_TRUE(ramp);
    const uint32_t split = map.road(ramp)->a;
    Road* rest = nullptr;
    for (Road& each : map.roads)
        if (each.a == split && each.id != ramp) rest = &each;
    ASSERT_TRUE(rest);
    const float before = rest->profile.laneMiddle(9, 0);
    map.editLanes(rest->id, [](Profile& lanes) { lanes.removeLane(0); });
    EXPECT_NEAR(rest->profile.laneMiddle(8, 0), before, 0.01f);
}

TEST(Gores, SaysWhyItCannot) {
    Network plain = crossingMap(3), bare = facingSplit(0, 0), broken = facingSplit(1, 1);
    broken.removeRoad(broken.roads[2].id, true);
    const struct {
        Network& map;
        const char* error;
    } cases[] = {
        {plain, "Not a lane split."},
        {bare, "Neither road has an edge (sidewalk, shoulder, verge...) on the side facing the other."},
        {broken, "This split does not have its three roads."},
    };
    for (const auto& c : cases) {
        std::string error;
        EXPECT_FALSE(blendGore(c.map, c.map.nodes[0].id, true, &error));
        EXPECT_EQ(error, c.error);
    }
}

// Else a first edit anywhere on it would count for every road beside a gore.
TEST(Gores, OfTheSampleAreAsAnEditLeavesThem) {
    Network map;
    std::string error;
    ASSERT_TRUE(loadNetwork(map, sourceFile("samples/interchange.json"), &error)) << error;
    EXPECT_TRUE(keepJoins(map).empty());
}
