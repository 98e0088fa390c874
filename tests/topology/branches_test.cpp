/*
 * Tests branchLanes(), which takes lanes off a road into a new one, and mergeRoadInto(), which
 * adds the lanes at a road's end to another road. Many of the tests start from wideRoad(), which
 * runs east along z = 0, so that an offset to the right of it is simply a z in the map. Both edits
 * leave a split node, whose trunk carries the lanes that its other roads share out between them,
 * and expectSeamless() compares the two sides there. Refusals are told apart by their exact text.
 */
#include "topology/branches.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <glm/geometric.hpp>

#include "support/maps.h"
#include "topology/gores.h"
#include "topology/lane_joins.h"

namespace {

// Also decides when two edges of the branches count as one, so it has to stay far below the width
// of a lane.
constexpr float kSame = 0.02f;  // m

// One road of 300 m from west to east, three lanes each way.
Network wideRoad() {
    Network map;
    const uint32_t west = map.addNode({0, 0, 0}), east = map.addNode({300, 0, 0});
    map.addRoad(west, east, lanesProfile({-1, -1, -1, 1, 1, 1}));
    return map;
}

// The southward positions of a road's boundaries at one of its ends, in ascending order.
std::vector<float> edgesAtNode(const Network& map, uint32_t road, uint32_t node) {
    const EndAt end = endAt(map, *map.road(road), node);
    std::vector<float> result;
    // Offsets count from each road's own middle and along its own direction. Only as positions in
    // the map can they be compared between roads, and only z is needed because the roads run east
    // or west where they meet.
    for (const float t : edgesAt(end.road->profile, end.s)) result.push_back((end.sample.pos + end.sample.side * t).z);
    std::sort(result.begin(), result.end());
    return result;
}

// Whether the two branches of a split lie side by side on its trunk, none over the other and no gap between.
void expectSeamless(const Network& map, uint32_t split) {
    const Node& node = *map.node(split);
    ASSERT_TRUE(node.split);
    // With lanes 4 and 5 of six branched off, the trunk has 7 edges and the branches have 5 and 3.
    // The edge at the seam is in both, so 8 shrink to 7 below. A gap or an overlap would leave
    // both edges of the seam in the list and the counts would differ.
    std::vector<float> trunk = edgesAtNode(map, node.trunk, split), branches;
    for (const uint32_t road : map.roadsAt(split))
        if (road != node.trunk)
            for (const float edge : edgesAtNode(map, road, split)) branches.push_back(edge);
    std::sort(branches.begin(), branches.end());
    const auto near = [](float a, float b) { return std::abs(a - b) < kSame; };
    // std::unique only compares neighbours, hence the sorting before it.
    branches.erase(std::unique(branches.begin(), branches.end(), near), branches.end());
    // Stops here if the counts differ, as the loop below reads both lists by the same index.
    ASSERT_EQ(branches.size(), trunk.size());
    for (size_t i = 0; i < trunk.size(); ++i) EXPECT_NEAR(trunk[i], branches[i], kSame);
}

}  // namespace

// What stands along the edge of the lanes that leave would stand in the traffic of those that stay.
TEST(Branches, RailsGoWithTheEdgeTheyStandAt) {
    for (const bool onRight : {true, false}) {
        Network map = wideRoad();
        const uint32_t road = map.roads[0].id;
        // Mirrors the whole case: +1 takes lanes 4 and 5 off to the south, -1 takes lanes 0 and 1
        // off to the north.
        const float side = onRight ? 1.f : -1.f;
        const auto add = [&](BarrierLine line, float shift) {
            map.barriers.push_back({map.nextId++, road, BarrierKind::Concrete, 0, 300, line, shift});
        };
        // One rail for each line that can be followed, all over the full length. Those at the
        // other edge and in the median must not turn up on the branch.
        add(BarrierLine::RightEdge, 0);
        add(BarrierLine::LeftEdge, 0);
        add(BarrierLine::Offset, side * 11);
        add(BarrierLine::Median, 0);
        const uint32_t branch = branchLanes(map, road, onRight ? 4 : 1, 150, {{152, 0, side * 6}, {250, 0, side * 60}});
        ASSERT_TRUE(branch);
        std::vector<BarrierLine> along;
        for (const Barrier& barrier : map.barriers) {
            if (barrier.road != branch) continue;
            along.push_back(barrier.line);
            // The rail's offset is now measured from the branch, which has fewer lanes and another
            // middle. Turned back into a position in the map at the split, it must give the place
            // where the rail stood before.
            const EndAt end = endAt(map, *map.road(branch), map.road(branch)->a);
            const float t = barrierLateral(barrier, end.road->profile, 0);
            EXPECT_NEAR((end.sample.pos + end.sample.side * t).z, side * (barrier.line == BarrierLine::Offset ? 11 : 10.2f),
                        0.05f);
        }
        // The order counts too: the rails are expected in the order in which they were added, the
        // edge before the offset.
        EXPECT_EQ(along,
                  (std::vector<BarrierLine>{onRight ? BarrierLine::RightEdge : BarrierLine::LeftEdge, BarrierLine::Offset}));
    }
}

TEST(Branches, PaintGoesWithTheLanesItLiesOn) {
    Network map = wideRoad();
    const uint32_t road = map.roads[0].id;
    // A reference into map.roads, good only until branchLanes() adds roads. It is not used after
    // that.
    const Profile& lanes = map.roads[0].profile;
    // Each lane gets an arrow in its middle and an area that fills it from 200 to 210 m, both
    // beyond the cut at 150 m. Decal and area number i therefore belong to lane i, which the
    // checks below rely on.
    for (int lane = 0; lane < 6; ++lane) {
        const float left = lanes.edge(lane, 0), right = lanes.edge(lane + 1, 0);
        map.decals.push_back({.id = map.nextId++, .road = road, .s = 200, .t = (left + right) / 2});
        map.areas.push_back({.id = map.nextId++, .road = road, .pts = {{200, left}, {210, left}, {210, right}, {200, right}}});
    }
    const uint32_t branch = branchLanes(map, road, 4, 150, {{152, 0, 6}, {250, 0, 60}});
    ASSERT_TRUE(branch);
    ASSERT_EQ(6u, map.decals.size());
    ASSERT_EQ(6u, map.areas.size());
    for (int lane = 0; lane < 6; ++lane) {
        const Decal& arrow = map.decals[lane];
        const Area& area = map.areas[lane];
        // Lanes 4 and 5 leave and the other four stay.
        EXPECT_EQ(lane >= 4, arrow.road == branch) << lane;
        EXPECT_EQ(arrow.road, area.road);
        // Positions count from the start of the new piece: 200 - 150 = 50.
        EXPECT_NEAR(50, arrow.s, 0.01f);
        const Profile& now = map.road(arrow.road)->profile;
        // The branch numbers its lanes from 0 again, so lane 5 of the old road is its lane 1.
        EXPECT_NEAR(now.laneMiddle(lane >= 4 ? lane - 4 : lane, 50), arrow.t, 0.01f) << lane;
        // The area now reaches from 50 to 60 m, so 55 is halfway along it.
        EXPECT_TRUE(insideArea(area, 55, now.laneMiddle(lane >= 4 ? lane - 4 : lane, 55))) << lane;
    }
}

TEST(Branches, LanesLeaveWhereTheyWere) {
    // The lanes that leave are the chosen one and those beyond it on the side the road goes to:
    // lane 4 to the south takes 4 and 5, lane 2 to the north takes 2, 1 and 0. The pin is the
    // branch's boundary at the seam, 0 if its left edge lies there and its number of lanes if its
    // right edge does. No directions at all stand for a refusal.
    const struct {
        int lane;
        glm::vec3 to;
        std::vector<int> leaving;
        int pin;
    } cases[] = {
        {4, {250, 0, 60}, {1, 1}, 0},
        {0, {250, 0, -60}, {-1}, 1},
        {2, {250, 0, -60}, {-1, -1, -1}, 3},
        {5, {250, 0, 8.75f}, {}, 0},  // straight ahead counts as left, which would take every lane
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.lane);
        Network map = wideRoad();
        std::string error;
        const uint32_t id = branchLanes(map, map.roads[0].id, c.lane, 150, {{152, 0, c.to.z / 10}, c.to}, &error);
        if (c.leaving.empty()) {
            EXPECT_EQ(error, "That would branch off every lane; pick a lane nearer the edge.");
            // The refusal has to come before the road is cut, or there would be two pieces.
            EXPECT_EQ(map.roads.size(), 1u);
            continue;
        }
        ASSERT_TRUE(id) << error;
        const Road& branch = *map.road(id);
        std::vector<int> dirs;
        for (const Lane& lane : branch.profile.lanes) dirs.push_back(lane.dir);
        EXPECT_EQ(dirs, c.leaving);
        EXPECT_EQ(branch.profile.name, "Branch");
        EXPECT_EQ(branch.profile.pin, c.pin);
        // The branch begins at the split, where traffic flows on without stopping, so only its far
        // end gets a stop line.
        EXPECT_FALSE(branch.crosswalkA || branch.stopLineA || !branch.stopLineB);
        EXPECT_EQ(map.node(branch.b)->pos, c.to);
        expectSeamless(map, branch.a);
    }
}

TEST(Branches, RefusalsChangeNothing) {
    // All cases share this map, so a refusal that changed something would also disturb the cases
    // after it.
    Network map = wideRoad();
    const uint32_t wide = map.roads[0].id;
    const uint32_t narrow = map.addRoad(map.addNode({0, 0, 90}), map.addNode({90, 0, 90}), lanesProfile({1}));
    const std::vector<glm::vec3> away = {{250, 0, 60}};
    // Lane 6 is one past the last. At 298.1 m only 1.9 m of the road are left, just as little as
    // at 1.9 m from its start. Lane 0 towards the south would take all six lanes along.
    const struct {
        uint32_t road;
        int lane;
        float s;
        std::vector<glm::vec3> points;
        const char* error;
    } cases[] = {
        {999, 0, 50, away, "No such road."},
        {narrow, 0, 50, away, "A road needs at least two lanes to branch one off."},
        {wide, 6, 50, away, "No such lane."},
        {wide, 4, 1.9f, away, "Branch further from the road's ends (at least 2 m)."},
        {wide, 4, 298.1f, away, "Branch further from the road's ends (at least 2 m)."},
        {wide, 4, 50, {}, "Draw where the new road goes."},
        {wide, 0, 50, away, "That would branch off every lane; pick a lane nearer the edge."},
    };
    for (const auto& c : cases) {
        std::string error;
        EXPECT_EQ(branchLanes(map, c.road, c.lane, c.s, c.points, &error), 0u);
        EXPECT_EQ(error, c.error);
        EXPECT_EQ(map.roads.size(), 2u);
    }
    // Exactly 2 m is still allowed. This comes last because it does change the map.
    EXPECT_TRUE(branchLanes(map, wide, 4, 2, away));
}

TEST(Branches, MergedRoadsBecomeLanes) {
    // The same ramp from every quarter, drawn either way. Its solid line lies right of a driver who arrives.
    for (const float fromX : {50.f, 250.f})
        for (const float fromZ : {-40.f, 40.f})
            for (const bool drawnAway : {false, true}) {
                SCOPED_TRACE(testing::Message() << fromX << ", " << fromZ << ", drawn away " << drawnAway);
                Network map = wideRoad();
                const uint32_t main = map.roads[0].id, far = map.addNode({fromX, 0, fromZ});
                const uint32_t tip = map.addNode({150, 0, fromZ > 0 ? 14 : -14});
                Profile ramp = lanesProfile({1, 1});
                ramp.lanes[1].type = LaneType::Shoulder;
                ramp.lanes[1].width = 2;
                // Three different lines, from left to right as the ramp's driver sees them, so
                // that the one between its lanes can be told from the outer two.
                ramp.marks = {Marking::DoubleWhite, Marking::SolidWhite, Marking::ShortDashWhite};
                const uint32_t road = map.addRoad(far, tip, ramp);
                // Now the ramp's end at the main road is its A end, which is why !drawnAway is
                // passed for endB below.
                if (drawnAway) map.reverseRoad(road);

                const uint32_t split = mergeRoadInto(map, road, !drawnAway, main, 150);
                ASSERT_TRUE(split);
                // The ramp's free end is taken over by the split, and its old node must not be
                // left behind.
                EXPECT_EQ(map.node(tip), nullptr);
                expectSeamless(map, split);
                const Road& trunk = *map.road(map.node(split)->trunk);
                ASSERT_EQ(trunk.profile.lanes.size(), 8u);
                // A ramp from x = 50 heads east, so its lanes go on in the eastern piece, which
                // begins at the split. From x = 250 they go on in the western piece, which ends
                // there.
                EXPECT_EQ(trunk.a == split, fromX < 150) << "the lanes go on in the ramp's direction";
                const auto& marks = trunk.profile.marks;
                // Coming from the south, the ramp's lanes become 6 and 7 with boundary 7 between
                // them; from the north they become 0 and 1 with boundary 1 between them.
                const int between = fromZ > 0 ? 7 : 1;  // of the two lanes that were added
                EXPECT_EQ(marks[between], Marking::SolidWhite);
                // Which of the ramp's lines ends up outside depends on the quarter. From the
                // south-west it is the one on the driver's right, from the south-east the one on
                // the left, so only its presence is checked.
                EXPECT_NE(marks[fromZ > 0 ? 8 : 0], Marking::None) << "the outer line came along";
                EXPECT_EQ(marks[fromZ > 0 ? 6 : 2], Marking::None) << "the seam keeps the line that was there";
            }
}

// A shoulder between them kept the cars that arrive in their own lane to the motorway's end.
TEST(Branches, NothingLiesBetweenTheMotorwayAndLanesThatJoinIt) {
    for (const bool drivesLeft : {false, true})
        for (const bool eastbound : {false, true})
            for (const bool drawnAway : {false, true}) {
                SCOPED_TRACE(testing::Message()
                             << "left " << drivesLeft << ", eastbound " << eastbound << ", drawn away " << drawnAway);
                Network map;
                const uint32_t main =
                    map.addRoad(map.addNode({0, 0, 0}), map.addNode({600, 0, 0}), builtinProfile("Highway 3+3"));
                const float side = eastbound ? 1 : -1;
                const uint32_t far = map.addNode({eastbound ? 100 : 500, 0, 90 * side}), tip = map.addNode({300, 0, 25 * side});
                const uint32_t ramp = map.addRoad(far, tip, builtinProfile("Ramp 1-lane"));
                if (drawnAway) map.reverseRoad(ramp);
                // Done before the merge, so that the merge itself has to cope with left-hand
                // traffic. The ids taken above are used on the mirrored map as well.
                if (drivesLeft) map = mirrored(map);

                const uint32_t split = mergeRoadInto(map, ramp, !drawnAway, main, 300);
                ASSERT_TRUE(split);
                EXPECT_LT(goreMismatch(map, split), 0.05f);
                const Profile& trunk = map.road(map.node(split)->trunk)->profile;
                ASSERT_EQ(laneCount(trunk), 12);
                // Eastbound traffic has its ramp on the south side, which is the right of this
                // road. Mirroring swaps the sides.
                const bool onRight = eastbound != drivesLeft;
                // Counted inwards from the outermost lane on the ramp's side, which is skipped:
                // the ramp's lane and the motorway's three must follow one another with nothing
                // else between. On the right these are lanes 10 to 7.
                for (const int lane : {1, 2, 3, 4}) EXPECT_TRUE(trafficLane(trunk.lanes[onRight ? 11 - lane : lane])) << lane;
                // A lane on the side away from the ramp. Lanes added on the left push its number
                // up, but its offset must not move.
                EXPECT_NEAR(trunk.laneLeft(onRight ? 1 : 8), onRight ? -12.4f : 1.3f, kSame) << "the others stay in place";
            }
}

TEST(Branches, OnlyFreeEndsMerge) {
    Network map = wideRoad();
    // The ramp's B end gets a second road below and is no longer free. Its A end stays free, so
    // the case with endB false gets as far as the check of the distance.
    const uint32_t main = map.roads[0].id, a = map.addNode({0, 0, 50}), b = map.addNode({150, 0, 20});
    const uint32_t ramp = map.addRoad(a, b, lanesProfile({1}));
    map.addRoad(b, map.addNode({150, 0, 90}), lanesProfile({1}));
    const struct {
        uint32_t road, target;
        bool endB;
        float s;
        const char* error;
    } cases[] = {
        {main, main, true, 50, "Pick a road end and a different road to merge into."},
        {ramp, 999, true, 50, "Pick a road end and a different road to merge into."},
        {ramp, main, true, 50, "Only a free road end can merge into another road."},
        {ramp, main, false, 1, "Merge further from the road's ends (at least 2 m)."},
    };
    for (const auto& c : cases) {
        std::string error;
        EXPECT_EQ(mergeRoadInto(map, c.road, c.endB, c.target, c.s, &error), 0u);
        EXPECT_EQ(error, c.error);
    }
}

TEST(Branches, MergedRoadsComeInLevelWithTheRoadOnASlope) {
    for (const float grade : {-0.06f, 0.06f})
        for (const bool drawnAway : {false, true}) {
            SCOPED_TRACE(testing::Message() << "grade " << grade << ", drawn away " << drawnAway);
            Network map;
            // Puts every node on one tilted plane, whatever its z, so the right height anywhere is
            // grade * x.
            const auto node = [&](float x, float z) { return map.addNode({x, grade * x, z}); };
            const uint32_t main = map.addRoad(node(0, 0), node(600, 0), builtinProfile("Highway 3+3"));
            const uint32_t road = map.addRoad(node(100, 90), node(300, 25), builtinProfile("Ramp 1-lane"));
            if (drawnAway) map.reverseRoad(road);
            ASSERT_TRUE(mergeRoadInto(map, road, !drawnAway, main, 300));
            // Read after the merge, which reshapes the ramp's end.
            const Curve curve = map.roadCurve(*map.road(road));
            // Covers the last 20 m before the split, counted from whichever end lies there. A ramp
            // that came in flat would be about 1.1 m off at the far end of that stretch, well over
            // the 0.2 m allowed.
            for (float s = 0; s < 20; ++s) {
                const glm::vec3 at = curve.at(drawnAway ? s : curve.length - s).pos;
                EXPECT_NEAR(at.y, grade * at.x, 0.2f) << s;
            }
        }
}

// They turned into line over their last few metres, on 14 m radius at 20 degrees and on 6 m at 45.
TEST(Branches, MergedRoadsComeInOnAWideBend) {
    for (const float degrees : {10.f, 20.f, 45.f})
        for (const bool drawnAway : {false, true}) {
            SCOPED_TRACE(degrees);
            Network map = wideRoad();
            const uint32_t main = map.roads[0].id;
            const float angle = degrees / 57.29578f;
            const glm::vec3 tip{150, 0, 14};
            const uint32_t end = map.addNode(tip);
            // The ramp heads east and closes in on the main road from the south at the given
            // angle.
            const uint32_t far = map.addNode(tip + 200.f * glm::vec3(-std::cos(angle), 0, std::sin(angle)));
            const uint32_t road = map.addRoad(far, end, lanesProfile({1}));
            if (drawnAway) map.reverseRoad(road);
            const uint32_t split = mergeRoadInto(map, road, !drawnAway, main, 150);
            ASSERT_TRUE(split);
            expectSeamless(map, split);
            const Curve curve = map.roadCurve(*map.road(road));
            float tightest = INFINITY;
            // The radius over each 4 m is the length divided by the turn in radians: 0.05 over 4 m
            // makes 80 m. Rounding can lift the dot product above 1, where acos gives NaN, hence
            // the min. A straight stretch divides by zero, and the infinite result never becomes
            // the tightest.
            for (int s = 0; s + 4 < curve.length; ++s)
                tightest = std::min(tightest, 4 / std::acos(std::min(1.f, glm::dot(curve.at(s).dir, curve.at(s + 4).dir))));
            // A ramp at 45 degrees has to turn further in the same room, so it may bend more
            // sharply.
            EXPECT_GT(tightest, degrees > 30 ? 35 : 80);
        }
}

TEST(Branches, ARoadThatIsJoinedInABendStaysInPlace) {
    for (const float fromX : {60.f, 340.f}) {  // the ramp comes from behind, or from ahead
        Network map;
        const uint32_t main = map.addRoad(map.addNode({0, 0, 0}), map.addNode({600, 0, 0}), lanesProfile({-1, 1}));
        map.road(main)->ctrl = {{300, 0, -120}};
        const uint32_t ramp = map.addRoad(map.addNode({fromX, 0, 60}), map.addNode({200, 0, -70}), lanesProfile({1}));
        // The shape before the merge, which cuts the road, to compare the pieces with.
        const Curve whole = map.roadCurve(*map.road(main));
        ASSERT_TRUE(mergeRoadInto(map, ramp, true, main, whole.closest({200, 0, -90})));
        for (const Road& piece : map.roads) {
            // The ramp is meant to change its shape. Only the pieces of the main road have to
            // stay.
            if (piece.id == ramp) continue;
            for (const CurveSample& sample : map.roadCurve(piece).samples) {
                float away;
                const CurveSample was = whole.at(whole.closest(sample.pos, &away));
                EXPECT_LT(away, 0.3f) << "from " << fromX << ", at " << sample.pos.x;
                // 0.999 allows a turn of about 2.6 degrees. The sign counts, so a piece that came
                // out reversed would fail as well.
                EXPECT_GT(glm::dot(was.dir, sample.dir), 0.999f) << "from " << fromX << ", at " << sample.pos.x;
            }
        }
    }
}

TEST(Branches, JoinedLanesRunOnWhereARoadWasDrawnWithManyClicks) {
    Network map = wideRoad();
    const uint32_t ramp = map.addRoad(map.addNode({0, 0, 60}), map.addNode({90, 0, 20}), lanesProfile({1}));
    uint32_t last = map.roads[0].id, main = 0;
    for (int i = 0; i < 3; ++i) {
        // Cuts 60 m off the front each time and goes on with the rest, which makes pieces of 60,
        // 60, 60 and 120 m.
        map.splitRoad(last, 60, nullptr, &last);
        // The rest after the first cut. The next cut shortens it to the stretch from 60 to 120 m,
        // so 40 m along it is x = 100.
        if (i == 0) main = last;
    }
    const uint32_t split = mergeRoadInto(map, ramp, true, main, 40);
    ASSERT_TRUE(split);
    // The ramp and one road on either side of the split. The joints left by the cuts must be gone,
    // or the added lanes would end at the next one.
    EXPECT_EQ(map.roads.size(), 3u);
}

// The road that joins is itself the end of the one that it joins.
TEST(Branches, ALoopCanJoinItsOwnBeginning) {
    Network map;
    // Five roads in a chain that comes back to its own start and ends free at (20, 15), beside the
    // first road. Each node on the way joins just two roads, so following the main road onwards
    // from the merge leads round to the road that is being merged.
    uint32_t from = map.addNode({0, 0, 0}), first = 0, last = 0;
    for (const glm::vec3& at : {glm::vec3(80, 0, 0), {130, 0, 50}, {80, 0, 100}, {0, 0, 90}, {20, 0, 15}}) {
        const uint32_t to = map.addNode(at);
        last = map.addRoad(from, to, lanesProfile({1}));
        if (!first) first = last;
        from = to;
    }
    EXPECT_TRUE(mergeRoadInto(map, last, true, first, 45));
    // The joining road must survive under its own id and not be swallowed when pieces of the chain
    // are put together.
    EXPECT_TRUE(map.road(last));
}
