// The autopilot drives whole routes and scenarios.

#include "drive/autopilot_run.h"

#include <gtest/gtest.h>

#include <glm/geometric.hpp>

#include "model/text.h"
#include "scenario/scenario_points.h"
#include "support/stage.h"
#include "topology/lane_operations.h"

namespace {

// A road with one bend of some 25 m radius in the middle, after 150 m.
Network bend(float limit) {
    Network map;
    const uint32_t west = map.addNode({0, 0, 0}), south = map.addNode({180, 0, 180});
    // Lane 0 runs against the road and lane 1 along it. The two nodes are the ends, so ctrl holds
    // just the points between them.
    Road& road = *map.road(map.addRoad(west, south, lanesProfile({-1, 1})));
    road.ctrl = {{140, 0, 0}, {155, 0, 2}, {170, 0, 10}, {178, 0, 25}, {180, 0, 40}};
    for (Lane& lane : road.profile.lanes) lane.speed = limit;
    return map;
}

// A quarter of a circle to the right, or to the left where `radius` is negative.
Network motorway(float radius, float limit) {
    constexpr int kPoints = 12;
    Network map;
    map.terrain.originX = map.terrain.originZ = -2000;
    // The arcs reach up to 1500 m from the origin in x, and to either side in z, so the terrain
    // has to stretch that far in all of these directions.
    map.terrain.setSize(4000, 4000);
    std::vector<glm::vec3> points;
    for (int i = 0; i <= kPoints; ++i) {
        const float angle = 1.5707963f * i / kPoints;
        // The circle's centre is at z = radius, and its sign alone picks the side: with -1000 the
        // road starts at the origin heading along +x and ends at (1000, 0, -1000).
        points.push_back({std::abs(radius) * std::sin(angle), 0, radius * (1 - std::cos(angle))});
    }
    Road& road = *map.road(map.addRoad(map.addNode(points.front()), map.addNode(points.back()), builtinProfile("Highway 3+3")));
    // Of the 13 points the first and last are already nodes, which leaves 11 for ctrl.
    road.ctrl.assign(points.begin() + 1, points.end() - 1);
    for (Lane& lane : road.profile.lanes) lane.speed = limit;
    return map;
}

// In m/s, over the frames whose x lies in [from, to); this is a place on the map, not a distance
// along the road. Without such a frame the result is 0, so an upper bound on it means something
// only beside a check that the car got there.
float topSpeed(const AutopilotRun& run, float from, float to) {
    float top = 0;
    for (const AutopilotFrame& frame : run.frames)
        if (frame.car.pos.x >= from && frame.car.pos.x < to) top = std::max(top, frame.car.speed());
    return top;
}

}  // namespace

TEST(AutopilotRun, SaysWhyItCannotDrive) {
    const Stage stage(longRoad());
    const uint32_t road = stage.map.roads[0].id;
    Scenario noEgo, offMap, noLane, noWay;
    // An ego left at its defaults stands on no road of this map. The two below do name the road,
    // but one asks for a lane that it does not have, and the other for a waypoint in lane 0, 50 m
    // behind its start in lane 1.
    offMap.actors.emplace_back().ego = true;
    noLane.actors = {actorAt(stage.map.roads[0], 100'000, 100, 10)};
    noLane.actors[0].ego = true;
    noWay.actors = {actorAt(stage.map.roads[0], 1, 100, 10)};
    noWay.actors[0].ego = true;
    noWay.actors[0].route = {{road, 0, 50, 0}};
    const struct {
        AutopilotJob job;
        std::string ending;
    } cases[] = {
        {{.route = {{road, 1, 10, 0}}}, "A route needs at least two waypoints."},
        {{.route = {{road, 1, 50, 0}, {road, 1, 10, 0}}}, "The route has no legal way: "},
        {{.scenario = &noEgo}, "The scenario has no ego."},
        {{.scenario = &offMap}, "The ego has no place on the map to start from."},
        {{.scenario = &noLane}, "The ego has no place on the map to start from."},
        {{.scenario = &noWay}, "The ego's route has no legal way: "},
    };
    for (const auto& c : cases) {
        const AutopilotRun run = runAutopilot(stage.map, stage.geo, c.job);
        EXPECT_FALSE(run.driven || run.finished);
        EXPECT_TRUE(run.frames.empty());
        // Only the beginning is compared, since the endings with a colon go on to give a reason.
        EXPECT_TRUE(run.ending.starts_with(c.ending)) << run.ending;
    }
}

TEST(AutopilotRun, ArrivesWhereverTheRouteLeads) {
    const Stage stage(cityMap(3));
    const auto& roads = stage.map.roads;
    // Each waypoint is road, lane, distance along the road and sideways shift. The last two routes
    // end within 2 m of the distance at which they began, so a car that took itself to have
    // arrived at once would fail the check on the distance driven.
    const std::vector<std::vector<ScenarioPoint>> routes = {
        {{roads[0].id, 2, 20, 0}, {roads[11].id, 2, 60, 0}},                          // across the city
        {{roads[0].id, 2, 30, 0}, {roads[5].id, 2, 50, 0}, {roads[0].id, 2, 32, 0}},  // round it, back to the start
        {{roads[0].id, 2, 30, 0}, {roads[0].id, 1, 30, 0}},                           // turned round
    };
    for (const auto& route : routes)
        for (const AutopilotMode mode : {AutopilotMode::Guided, AutopilotMode::AtLimit}) {
            const AutopilotRun run = runAutopilot(stage.map, stage.geo, {.mode = mode, .route = route});
            EXPECT_TRUE(run.finished) << run.ending;
            EXPECT_GT(run.report.distance, 40);
            // The message is built only if the check fails, so findings[0] is not touched while
            // the list may be empty. This holds for the same pattern further down.
            EXPECT_EQ(0, run.report.warnings()) << run.report.findings[0].text;
            // A time beyond the end gives the last frame.
            EXPECT_EQ(run.frames.back().time, run.at(1e9f)->time);
        }
}

TEST(AutopilotRun, LeavesATunnelThroughABranch) {
    for (const float aside : {-60.f, -30.f, 30.f, 60.f}) {
        Network map;
        const uint32_t west = map.addNode({0, 0, 0}), fork = map.addNode({100, 0, 0}), east = map.addNode({200, 0, 0}),
                       branch = map.addNode({190, 0, aside});
        map.addRoad(west, fork, lanesProfile({1, 1}));
        map.addRoad(fork, east, lanesProfile({1, 1}));
        map.addRoad(fork, branch, lanesProfile({1}));
        // An end at 1000 m lies beyond each of these roads, so the tunnels cover them whole, the
        // fork included.
        for (const Road& road : map.roads) map.tunnels.push_back({map.nextId++, road.id, 0, 1000});
        const Stage stage(std::move(map));
        const auto& roads = stage.map.roads;
        // The comparison serves as the lane number: +z is to the right of a car driving along +x,
        // so a branch at z = 30 is entered from lane 1 and one at z = -30 from lane 0.
        const AutopilotRun run =
            runAutopilot(stage.map, stage.geo, {.route = {{roads[0].id, aside > 0, 20, 0}, {roads[2].id, 0, 80, 0}}});
        EXPECT_TRUE(run.finished) << aside << ": " << run.ending;
        EXPECT_EQ(0, run.report.warnings()) << aside << ": " << run.report.findings[0].text;
    }
}

TEST(AutopilotRun, GetsRoundAHairpinInEveryLane) {
    Network map;
    const uint32_t up = map.addNode({0, 0, 0}), down = map.addNode({0, 0, 30});
    Road& road = *map.road(map.addRoad(up, down, lanesProfile({-1, 1})));
    // Half a circle of 5 m radius round (60, 15), between two straight legs. With lanes of 2.5 m
    // this is about as tight as a car can steer.
    road.ctrl = {{60, 0, 10}, {63.5f, 0, 11.5f}, {65, 0, 15}, {63.5f, 0, 18.5f}, {60, 0, 20}};
    for (Lane& lane : road.profile.lanes) lane.width = 2.5f;
    const Stage stage(std::move(map));
    const float length = stage.geo.road(road.id)->curve.length;
    for (const bool inner : {false, true}) {
        // The two lanes run in opposite directions, so the ends swap as well: false drives lane 1
        // from 5 m to length - 5, true drives lane 0 from length - 5 back to 5.
        const float from = inner ? length - 5 : 5;
        const AutopilotRun run = runAutopilot(
            stage.map, stage.geo,
            {.route = {{stage.map.roads[0].id, !inner, from, 0}, {stage.map.roads[0].id, !inner, length - from, 0}}});
        EXPECT_TRUE(run.finished) << run.ending;
        // Other findings are allowed, as so tight a bend may well earn a remark on its speed.
        for (const ApFinding& finding : run.report.findings) EXPECT_NE(ApFinding::Kind::OffRoad, finding.kind) << finding.text;
    }
}

TEST(AutopilotRun, TurnsRoundOnTheRoad) {
    Network map;
    const uint32_t west = map.addNode({0, 0, 0}), east = map.addNode({100, 0, 0});
    map.addRoad(west, east, lanesProfile({-1, 1}));
    for (Lane& lane : map.roads[0].profile.lanes) lane.speed = 80;  // not meant for turning round
    const Stage stage(std::move(map));
    const uint32_t road = stage.map.roads[0].id;
    // Both waypoints are at 50 m, in opposite lanes, so the car has to turn somewhere and come
    // back.
    const AutopilotRun run = runAutopilot(stage.map, stage.geo, {.route = {{road, 1, 50, 0}, {road, 0, 50, 0}}});
    EXPECT_TRUE(run.finished) << run.ending;
    EXPECT_EQ(0, run.report.warnings()) << run.report.findings[0].text;
    for (const AutopilotFrame& frame : run.frames) {
        EXPECT_LT(std::abs(frame.car.pos.z), 5) << frame.time;
        // The road ends at x = 100, and the car may use less than 8 m beyond it.
        EXPECT_LT(frame.car.pos.x, 108) << frame.time;
    }
}

// Imported roads end exactly there, and no car gets over the edge.
TEST(AutopilotRun, TurnsRoundAtTheEdgeOfTheMap) {
    Network map;
    // A row of resX points spans resX - 1 cells: 5 points at 10 m from an origin of -20 end at 20,
    // not at 30.
    const float edge = map.terrain.originX + (map.terrain.resX - 1) * map.terrain.cell;
    // The far node lies exactly on the edge, which leaves no ground behind the road's end to swing
    // out on.
    const uint32_t road = map.addRoad(map.addNode({edge - 100, 0, 0}), map.addNode({edge, 0, 20}), lanesProfile({-1, 1}));
    const Stage stage(std::move(map));
    const AutopilotRun run = runAutopilot(stage.map, stage.geo, {.route = {{road, 1, 30, 0}, {road, 0, 50, 0}}});
    EXPECT_TRUE(run.finished) << run.ending;
    EXPECT_EQ(0, run.report.warnings()) << run.report.findings[0].text;
}

// Between walls that leave hardly more room than the car is long, in the tunnel or in the open behind it.
TEST(AutopilotRun, TurnsRoundWhereARoadEndsUnderGround) {
    // Two lanes of 2.75 m leave 5.5 m from side to side, two of 3.5 m leave 7 m. A tunnel to 1000
    // m covers the whole road; one to 60 m leaves its last 40 m open to the sky, still below the
    // raised ground.
    const struct { float laneWidth, tunnelEnd; } cases[] = {{2.75f, 1000}, {3.5f, 1000}, {2.75f, 60}};
    for (const auto& [width, tunnelEnd] : cases) {
        Network map;
        raiseGround(map.terrain, 5.5f);
        Road& road = *map.road(map.addRoad(map.addNode({0, 0, 0}), map.addNode({100, 0, 0}), lanesProfile({-1, 1})));
        for (Lane& lane : road.profile.lanes) lane.width = width;
        map.tunnels.push_back({map.nextId++, road.id, 0, tunnelEnd});
        // Copied while the map is still here, because road is a reference into it and the map
        // moves into the stage next.
        const uint32_t id = road.id;
        const Stage stage(std::move(map));
        const AutopilotRun run = runAutopilot(stage.map, stage.geo, {.route = {{id, 1, 50, 0}, {id, 0, 50, 0}}});
        // Arriving is all that is asked; warnings on the way do not count in so narrow a place.
        EXPECT_TRUE(run.finished) << width << " m, " << tunnelEnd << " m: " << run.ending;
    }
}

// Cars cut the corner when they turn right.
TEST(AutopilotRun, TurnsAtAJunctionOfTunnels) {
    for (const int side : {-1, 1}) {
        Network map;
        raiseGround(map.terrain, 8);
        // The car comes from z = 80 heading towards -z, so +x is on its right: side 1 turns right
        // and side -1 turns left.
        const uint32_t middle = map.addNode({0, 0, 0});
        const uint32_t from = map.addRoad(map.addNode({-10, 0, 80}), middle, lanesProfile({-1, 1}));
        const uint32_t to = map.addRoad(middle, map.addNode({side * 80.f, 0, -20}), lanesProfile({-1, 1}));
        // This road continues the line of the one turned into, on the far side of the middle,
        // which makes the junction a T that the car enters by its stem.
        map.addRoad(map.addNode({side * -80.f, 0, 20}), middle, lanesProfile({-1, 1}));
        for (const Road& road : map.roads) map.tunnels.push_back({map.nextId++, road.id, 0, 1000});
        const Stage stage(std::move(map));
        const AutopilotRun run = runAutopilot(stage.map, stage.geo, {.route = {{from, 1, 20, 0}, {to, 1, 60, 0}}});
        EXPECT_TRUE(run.finished) << side << ": " << run.ending;
        EXPECT_EQ(0, run.report.warnings()) << side << ": " << run.report.findings[0].text;
    }
}

TEST(AutopilotRun, SlowsForALowerLimitBeforeItBegins) {
    Network map;
    const uint32_t a = map.addNode({-400, 0, 0}), b = map.addNode({0, 0, 0}), c = map.addNode({200, 0, 0});
    // The first element spells out its type and the other takes it over, so further entries need
    // no std::tuple but must match it, floats included.
    for (const auto& [from, to, limit] : {std::tuple{a, b, 100.f}, {b, c, 50.f}}) {
        Road& road = *map.road(map.addRoad(from, to, lanesProfile({1})));
        road.profile.lanes[0].speed = limit;
    }
    const Stage stage(std::move(map));
    const AutopilotRun run =
        runAutopilot(stage.map, stage.geo, {.route = {{stage.map.roads[0].id, 0, 5, 0}, {stage.map.roads[1].id, 0, 190, 0}}});
    ASSERT_TRUE(run.finished) << run.ending;
    EXPECT_GT(topSpeed(run, -400, 0), 95 / 3.6f);
    // x = 0 is where the lower limit begins. Being under 54 km/h from the very first frame there,
    // after more than 95 before it, means that the braking was done on the first road.
    EXPECT_LT(topSpeed(run, 0, 200), 54 / 3.6f);
}

TEST(AutopilotRun, KeepsItsSpeedInTheBendsOfAMotorway) {
    for (const float radius : {1500.f, 1000.f, -1000.f})
        for (const int lane : {7, 9}) {
            const Stage stage(motorway(radius, 130));
            const uint32_t road = stage.map.roads[0].id;
            // A quarter circle of 1000 m radius is about 1571 m long, so some 1170 m remain
            // between the waypoints.
            const float length = stage.geo.road(road)->curve.length;
            const AutopilotRun run =
                runAutopilot(stage.map, stage.geo, {.route = {{road, lane, 200, 0}, {road, lane, length - 200, 0}}});
            ASSERT_TRUE(run.finished) << run.ending;
            EXPECT_TRUE(run.report.findings.empty()) << run.report.findings[0].text;
            bool there = false;  // at the limit, so far
            // The last 20 s are left out, because there the car brakes for its destination.
            for (size_t i = 0; i < run.frames.size() && run.frames[i].time < run.report.time - 20; ++i) {
                const float speed = run.frames[i].car.speed();
                there |= speed > 128 / 3.6f;
                // Once the car has passed 128 km/h it must not drop below 123 again; while it is
                // still gathering speed nothing is asked.
                ASSERT_FALSE(there && speed < 123 / 3.6f) << radius << ", lane " << lane << " at " << run.frames[i].time << " s";
            }
            // Without this, a car that stayed slow all the way would pass the loop above.
            EXPECT_TRUE(there);
        }
}

TEST(AutopilotRun, DrivesAsFastAsTheLimitAllowsAndStillStops) {
    Network map = longRoad(3900);
    // The terrain then runs from x = -50 to about 3950 and holds the whole road, with some ground
    // to spare at both ends.
    map.terrain.originX = -50;
    map.terrain.setSize(4000, 1000);
    for (Lane& lane : map.roads[0].profile.lanes) lane.speed = 250;
    const Stage stage(std::move(map));
    const uint32_t road = stage.map.roads[0].id;
    for (const AutopilotMode mode : {AutopilotMode::Guided, AutopilotMode::AtLimit}) {
        const AutopilotRun run =
            runAutopilot(stage.map, stage.geo, {.mode = mode, .route = {{road, 1, 10, 0}, {road, 1, 3890, 0}}});
        // From 250 km/h, or 69 m/s, the car needs several hundred metres to stop, so it has to
        // begin braking long before the waypoint at 3890 m.
        EXPECT_TRUE(run.finished) << run.ending;
        EXPECT_GT(topSpeed(run, 0, 4000), 240 / 3.6f);
    }
}

TEST(AutopilotRun, ChangesLanesWithoutLeavingThem) {
    Network map;
    map.addRoad(map.addNode({0, 0, 0}), map.addNode({500, 0, 0}), builtinProfile("Highway 3+3"));
    for (Lane& lane : map.roads[0].profile.lanes) lane.speed = 130;
    const Stage stage(std::move(map));
    const Road& road = stage.map.roads[0];
    for (const auto& [from, to] : {std::pair{7, 9}, {9, 7}, {8, 9}}) {
        const AutopilotRun run = runAutopilot(stage.map, stage.geo, {.route = {{road.id, from, 10, 0}, {road.id, to, 450, 0}}});
        EXPECT_TRUE(run.finished) << run.ending;
        for (const ApFinding& finding : run.report.findings) ADD_FAILURE() << finding.text;
        // Lane numbers grow to the right, towards +z on this road. The smaller of the two is
        // therefore the left bound, whichever way the car changes.
        const float left = road.profile.laneMiddle(std::min(from, to), 0), right = road.profile.laneMiddle(std::max(from, to), 0);
        for (const AutopilotFrame& frame : run.frames) {
            // 0.8 m beyond the middle of either lane leaves room for a small overshoot, but not
            // for a swing into the next lane.
            ASSERT_GT(frame.car.pos.z, left - 0.8f) << from << " to " << to << " at " << frame.car.pos.x;
            ASSERT_LT(frame.car.pos.z, right + 0.8f) << from << " to " << to << " at " << frame.car.pos.x;
        }
    }
}

TEST(AutopilotRun, TellsWhatALimitIsWorthInABend) {
    const auto drive = [](float limit, AutopilotMode mode) {
        const Stage stage(bend(limit));
        const uint32_t road = stage.map.roads[0].id;
        // The bend is over well before 300 m, so the run takes it in whole.
        return runAutopilot(stage.map, stage.geo, {.mode = mode, .route = {{road, 1, 5, 0}, {road, 1, 300, 0}}});
    };
    const AutopilotRun guided = drive(70, AutopilotMode::Guided);
    ASSERT_EQ(1, guided.report.warnings());
    // At a radius of 25 m, 70 km/h would pull sideways with 19.4² / 25 = 15 m/s², more than tyres
    // hold. A guided car slows down instead, and the finding names a limit that suits the bend.
    const ApFinding& slow = guided.report.findings[0];
    EXPECT_EQ(ApFinding::Kind::SlowBend, slow.kind);
    EXPECT_TRUE(slow.suggestion == 20 || slow.suggestion == 30) << slow.text;
    EXPECT_LT(guided.report.score, 90);

    // At 50 km/h the pull is 13.9² / 25 = 7.7 m/s²: the road can be held, but not in comfort. In
    // this mode the car keeps to the limit, so the finding is about the pull and not about a slow
    // bend.
    const AutopilotRun fast = drive(50, AutopilotMode::AtLimit);
    ASSERT_GE(fast.report.warnings(), 1);
    EXPECT_EQ(ApFinding::Kind::SidewaysPull, fast.report.findings[0].kind) << fast.report.findings[0].text;
    EXPECT_LT(fast.report.score, 99);

    // Without a limit there is nothing to test.
    EXPECT_EQ(0, drive(0, AutopilotMode::AtLimit).report.warnings());
    EXPECT_FALSE(drive(0, AutopilotMode::Guided).report.scored);
}

TEST(AutopilotRun, BrakesAtTheLimitOnlyWhereNobodyCouldHoldTheRoad) {
    // 50 km/h can be held in this bend and must be driven. 120 km/h would need 33.3² / 25 = 44
    // m/s², which no tyre gives, so the car has to come down to between 45 and 65.
    const struct { float limit, least, most; } cases[] = {{50, 48, 53}, {120, 45, 65}};  // km/h in the bend
    for (const auto& [limit, least, most] : cases) {
        const Stage stage(bend(limit));
        const uint32_t road = stage.map.roads[0].id;
        const AutopilotRun run =
            runAutopilot(stage.map, stage.geo, {.mode = AutopilotMode::AtLimit, .route = {{road, 1, 5, 0}, {road, 1, 300, 0}}});
        EXPECT_TRUE(run.finished) << run.ending;
        for (const ApFinding& finding : run.report.findings) EXPECT_NE(ApFinding::Kind::OffRoad, finding.kind) << finding.text;
        // x from 165 to 175 is the middle of the bend.
        EXPECT_GT(topSpeed(run, 165, 175), least / 3.6f) << limit;
        EXPECT_LT(topSpeed(run, 165, 175), most / 3.6f) << limit;
        // On the straight the car must reach 70 % of the limit, which is 84 km/h for 120; one that
        // crept along from the start would otherwise pass.
        EXPECT_GT(topSpeed(run, 0, 150), 0.7f * limit / 3.6f) << "it brakes late";
    }
}

TEST(AutopilotRun, LeavesALaneThatEnds) {
    Network map = longRoad();
    collapseLanes(map.roads[0].profile, 2, 2, 1, 150, 40, false);
    const Stage stage(std::move(map));
    Scenario scenario;
    scenario.duration = 30;
    scenario.actors = {actorAt(stage.map.roads[0], 2, 20, 15)};
    scenario.actors[0].ego = true;
    const AutopilotRun run = runAutopilot(stage.map, stage.geo, {.scenario = &scenario});
    EXPECT_TRUE(run.finished) << run.ending;
    const Profile& profile = stage.map.roads[0].profile;
    const glm::vec3 car = run.frames.back().car.pos;
    // 30 s at 15 m/s are 450 m, so a car past 300 m has not stopped where its lane ended.
    EXPECT_GT(car.x, 300);
    // The road runs along x, so car.x serves as the distance along it. The point halfway between
    // edges 1 and 2 is the middle of the lane that the car has to have moved into.
    EXPECT_NEAR((profile.edge(1, car.x) + profile.edge(2, car.x)) / 2, car.z, 0.5f);
}

TEST(AutopilotRun, AnEgoThatHasArrivedWaitsForTheScenariosEnd) {
    const Stage stage(longRoad());
    const Road& road = stage.map.roads[0];
    Scenario scenario;
    scenario.duration = 40;
    scenario.actors = {actorAt(road, 1, 50, 10)};
    scenario.actors[0].ego = true;
    // 70 m at about 10 m/s take some 7 s, which leaves more than 30 s of waiting.
    scenario.actors[0].route = {{road.id, 1, 120, 0}};
    const AutopilotRun run = runAutopilot(stage.map, stage.geo, {.scenario = &scenario});
    EXPECT_TRUE(run.finished) << run.ending;
    EXPECT_NEAR(40, run.frames.back().time, 0.1f);

    scenario.duration = 4000;  // s; a file may hold much more, and the memory holds no frames for it
    // The run is cut at an hour, 3600 s, whatever the duration says.
    EXPECT_NEAR(3600, runAutopilot(stage.map, stage.geo, {.scenario = &scenario}).frames.back().time, 1);
}

TEST(AutopilotRun, DrivesAScenarioAsItsEgo) {
    const Stage stage(longRoad());
    Scenario scenario;
    scenario.duration = 12;
    // The van stands 100 m ahead in the same lane, and the ego, which has no route round it,
    // covers that in about 10 of the 12 s.
    scenario.actors = {actorAt(stage.map.roads[0], 1, 50, 10), actorAt(stage.map.roads[0], 1, 150, 0)};
    scenario.actors[0].ego = true;
    scenario.actors[1].name = "Broken-down van";
    scenario.criteria.emplace_back().kind = ScenarioCriterion::Kind::NoCollision;
    const AutopilotRun run = runAutopilot(stage.map, stage.geo, {.scenario = &scenario});
    // A run counts as finished when the scenario has played to its end, even if a criterion failed
    // on the way.
    EXPECT_TRUE(run.finished) << run.ending;
    ASSERT_TRUE(run.scenarioRun);
    EXPECT_FALSE(run.scenarioRun->passed());
    // One frame for the start and one for each step: with a dt of 0.05 s that would be 241. The
    // tolerance of 1 allows for rounding.
    EXPECT_NEAR(12 / run.scenarioRun->dt + 1, run.scenarioRun->frames.size(), 1);
    ASSERT_EQ(1, run.report.findings.size());
    EXPECT_EQ("Collided with Broken-down van.", run.report.findings[0].text);
    // The simulation moves with the car that is driven.
    EXPECT_NEAR(run.at(6)->car.pos.x, run.scenarioRun->at(0, 6).pos.x, 1);
}

TEST(AutopilotRun, MindsASlipperyRoad) {
    for (const float grade : {0.f, -0.04f, 0.04f}) {
        Network map = bend(70);
        // Nodes and control points get their height from the same plane, so the road climbs or
        // falls evenly with x: at -0.04 its far end lies 7.2 m below the start.
        for (Node& node : map.nodes) node.pos.y = grade * node.pos.x;
        for (glm::vec3& point : map.roads[0].ctrl) point.y = grade * point.x;
        const Stage stage(std::move(map));
        const Road& road = stage.map.roads[0];
        const ScenarioPoint end{road.id, 1, stage.geo.road(road.id)->curve.length - 20, 0};
        glm::vec3 wanted;
        ASSERT_TRUE(pointPosition(stage.map, stage.geo, end, wanted));
        // Each grip must take the bend more slowly than the one before, so the list has to run
        // from high to low; infinity lets the first one pass. What tyres can hold at 25 m radius
        // falls from about 56 km/h at grip 1 to 31 at 0.3 and 18 at 0.1.
        float faster = INFINITY;
        for (const float grip : {1.f, 0.3f, 0.1f}) {
            Scenario scenario;
            scenario.duration = 120;
            scenario.actors = {actorAt(road, 1, 5, 0)};
            scenario.actors[0].ego = true;
            scenario.actors[0].route = {end};
            scenario.environment.set = true;
            scenario.environment.friction = grip;
            const AutopilotRun run = runAutopilot(stage.map, stage.geo, {.scenario = &scenario});
            const std::string what = formatted("grade %.2f, grip %.1f: ", grade, grip);
            for (const ApFinding& finding : run.report.findings)
                EXPECT_EQ(ApFinding::Kind::SlowBend, finding.kind) << what << finding.text;
            // Both ways are checked: the summary mentions a slippery road below full grip, and
            // keeps quiet about it at grip 1.
            EXPECT_EQ(grip < 1, run.report.summary.find("slippery") != std::string::npos) << what << run.report.summary;
            EXPECT_LT(topSpeed(run, 165, 175), faster) << what;
            faster = topSpeed(run, 165, 175);
            // The end lies 20 m before the end of the road, and even downhill on the least grip
            // the car has to stop within 4 m of it.
            EXPECT_LT(glm::distance(wanted, run.frames.back().car.footing()), 4) << what << run.ending;
        }
    }
}
