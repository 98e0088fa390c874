// Does the autopilot arrive? Drives random legal routes of maps and counts how they ended:
//   korvantis_autopilot_routes MAP.json... [--bend RADIUS] [--routes N] [--seed N] [--mode 0|1|2] [--list]
// --bend adds a motorway in a bend of so many metres, at a limit of 130. Mode 2 is drive mode.

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <glm/geometric.hpp>
#include <glm/gtc/constants.hpp>
#include <mutex>
#include <random>
#include <string>
#include <vector>

#include "audit.h"
#include "drive/autopilot_run.h"
#include "drive/drive_session.h"
#include "model/plane.h"
#include "model/speed.h"
#include "model/text.h"
#include "scenario/scenario_points.h"

namespace {

// Pairs of places with a shorter plan are thrown away in `randomRoutes`.
constexpr float kShortestRoute = 300;  // m

struct Options {
    // Whatever `readArguments` does not recognise as a flag ends up here.
    std::vector<std::string> maps;
    int bend = 0;  // m, 0 = none
    int routes = 60;
    unsigned seed = 1;
    // Any negative number has the same effect. 0 up to `kAutopilotModeCount` - 1 goes to `drive`,
    // `kAutopilotModeCount` itself to `driveLive`.
    int mode = -1;  // -1 = all
    bool list = false;
};

// The flags hold pointers into the local `options`. That works because `readArguments` writes
// through them before it returns.
Options optionsFrom(int argc, char** argv) {
    Options options;
    options.maps = readArguments(argc, argv,
                                 {{"--bend", &options.bend},
                                  {"--routes", &options.routes},
                                  {"--seed", &options.seed},
                                  {"--mode", &options.mode},
                                  {"--list", &options.list}});
    return options;
}

struct TestRoute {
    std::vector<ScenarioPoint> points;
    std::vector<glm::vec3> gaps;  // see `gapsIn`
};

// Where nobody can drive along a way: it jumps through a junction, or no road is built under it, or another surface lies over
// that, cuts into it or leaves a step.
std::vector<glm::vec3> gapsIn(const World& world, const AssistWay& way) {
    // A longer step between two points counts as a jump only if one of them belongs to a junction.
    constexpr float kJump = 15;                                       // m
    // The search for ground reaches from 0.9 m above the way to 0.45 m below it, but what it finds
    // must lie within 0.45 m. A surface 0.6 m above the way is thus found and refused.
    constexpr float kStep = 0.45f, kHeadroom = 0.9f, kBeside = 0.9f;  // m
    const auto meets = [&](const glm::vec2& at, float height) {
        const auto ground = world.surface(at, height + kHeadroom, height - kStep);
        return ground && std::abs(ground->height - height) < kStep;
    };
    std::vector<glm::vec3> gaps;
    for (size_t i = 1; i < way.points.size(); ++i) {
        const AssistPoint &last = way.points[i - 1], &here = way.points[i];
        const glm::vec2 along = inPlan(here.pos - last.pos);
        // The length test also keeps the division below away from zero. A skipped point still
        // serves as `last` for the next one.
        if (here.nearUTurn || glm::length(along) < 0.1f) continue;
        // At right angles to the way and 0.9 m long. With `along` = (3, 4) the factor is 0.9 / 5 =
        // 0.18, which gives (-0.72, 0.54).
        const glm::vec2 aside = kBeside / glm::length(along) * glm::vec2(-along.y, along.x);
        // From 40 m to 62 m along the way is a step of 22 m, so at a junction the way is broken
        // here, whatever the ground is like.
        bool whole = here.at - last.at <= kJump || !(here.junction || last.junction);
        // Right, middle and left are all measured against the height of the middle, so ground that
        // falls away by 0.45 m or more within 0.9 m to the side is a gap too.
        for (const float side : {-1.f, 0.f, 1.f}) whole &= meets(inPlan(here.pos) + side * aside, here.pos.y);
        if (!whole) gaps.push_back(here.pos);
    }
    return gaps;
}

// Measures in space, not in plan, so a gap on a bridge high above the car does not count.
bool failsAtGap(const TestRoute& route, const glm::vec3& where) {
    constexpr float kAround = 30;  // m
    return std::ranges::any_of(route.gaps, [&](const glm::vec3& gap) { return glm::distance(gap, where) < kAround; });
}

// Draws pairs of places and keeps those with a complete plan that is long enough. The same seed,
// map and number of routes give the same routes again.
std::vector<TestRoute> randomRoutes(const Network& map, const GeoCache& geo, const Options& options) {
    const LaneRouter router(map, geo);
    const World world(map, geo);
    std::mt19937 random(options.seed);
    const auto place = [&] {
        // A draw that hits no traffic lane, or a road without a span, is repeated here and does
        // not count as a try.
        while (true) {
            const Road& road = map.roads[random() % map.roads.size()];
            const int lane = static_cast<int>(random() % road.profile.lanes.size());
            float s0 = 0, s1 = 0;
            if (!trafficLane(road.profile.lanes[lane]) || !router.span(road.id, s0, s1)) continue;
            // In hundredths of the span, from its start to 99 % of it: with a span from 10 to 210
            // and a draw of 25 the place is at 60.
            return ScenarioPoint{road.id, lane, s0 + (s1 - s0) * float(random() % 100) / 100, 0};
        }
    };
    std::vector<TestRoute> routes;
    // For 60 routes it gives up after 6000 pairs, so the result can be shorter than asked for,
    // even empty.
    for (int tries = 0; static_cast<int>(routes.size()) < options.routes && tries < 100 * options.routes; ++tries) {
        // Braces evaluate from left to right, which fixes which draw is the start and which the
        // destination.
        const std::vector<ScenarioPoint> route = {place(), place()};
        const RoutePlan plan = router.plan(route);
        if (plan.complete && plan.length() >= kShortestRoute)
            routes.push_back({route, gapsIn(world, assistWay(map, router, plan.legs))});
    }
    return routes;
}

// Times of falls from over 90 to under 30 km/h within 3 s. On an empty road nobody brakes like that.
std::vector<float> suddenStops(const AutopilotRun& run) {
    constexpr float kFast = 90 / kKmhPerMs, kSlow = 30 / kKmhPerMs, kWithin = 3;  // m/s, s
    std::vector<float> times;
    // Infinitely long ago: a car that starts slowly has not fallen from any speed.
    float fastAt = -INFINITY;
    for (const AutopilotFrame& frame : run.frames) {
        if (frame.car.speed() > kFast) fastAt = frame.time;
        // Last fast at 12 s and first under 30 km/h at 14.5 s makes 2.5 s, which counts. At 15.5 s
        // it would not.
        if (frame.car.speed() >= kSlow || frame.time - fastAt > kWithin) continue;
        times.push_back(frame.time);
        // One fall counts once, however many slow frames follow, until the car has been fast
        // again.
        fastAt = -INFINITY;
    }
    return times;
}

std::string nameOf(const TestRoute& route) {
    const ScenarioPoint &from = route.points.front(), &to = route.points.back();
    return formatted("road %u lane %d s %.0f to road %u lane %d s %.0f", from.road, from.lane, from.s, to.road, to.lane, to.s);
}

// Simulates the routes on several threads, then counts and prints on this one, so the list keeps
// the order of the routes.
void drive(const Network& map, const GeoCache& geo, const std::vector<TestRoute>& routes, AutopilotMode mode, bool list) {
    // Has its full size before the threads start. Each job writes to its own element, so no lock
    // is needed.
    std::vector<AutopilotRun> runs(routes.size());
    const auto start = std::chrono::steady_clock::now();
    shareOut(routes.size(),
             [&] { return [&](size_t i) { runs[i] = runAutopilot(map, geo, {.mode = mode, .route = routes[i].points}); }; });
    // `shareOut` joins its threads before it returns, so this is the time until the last run is
    // done.
    const std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - start;

    float seconds = 0, metres = 0;
    int arrived = 0, atGaps = 0, stops = 0;
    for (size_t i = 0; i < runs.size(); ++i) {
        const AutopilotRun& run = runs[i];
        seconds += run.report.time;
        metres += run.report.distance;
        for (const float time : suddenStops(run)) {
            ++stops;
            const glm::vec3& at = run.at(time)->car.pos;
            if (list)
                std::printf("    %s: nearly stops at (%.0f, %.0f, %.0f), %.0f s\n", nameOf(routes[i]).c_str(), at.x, at.y, at.z,
                            time);
        }
        // A run that finished but left the road on the way does not count as arrived.
        const auto left = std::ranges::find(run.report.findings, ApFinding::Kind::OffRoad, &ApFinding::kind);
        if (run.finished && left == run.report.findings.end()) {
            ++arrived;
            continue;
        }
        const glm::vec3 end = run.frames.back().car.pos;
        // A failure is put down to a gap if the car ended near one, or if the first finding off
        // the road or of an impact lies near one. Later findings are not asked.
        bool gap = failsAtGap(routes[i], end);
        for (const ApFinding& finding : run.report.findings)
            if (finding.kind == ApFinding::Kind::OffRoad || finding.kind == ApFinding::Kind::Impact) {
                gap |= failsAtGap(routes[i], finding.pos);
                break;
            }
        atGaps += gap;
        if (!list) continue;
        std::printf("    %s%s: %s (%.0f, %.0f, %.0f) after %.0f m\n", gap ? "(gap) " : "", nameOf(routes[i]).c_str(),
                    run.ending.c_str(), end.x, end.y, end.z, run.report.distance);
        for (const ApFinding& finding : run.report.findings)
            if (finding.kind == ApFinding::Kind::OffRoad || finding.kind == ApFinding::Kind::Impact)
                std::printf("        %.0f s (%.0f, %.0f, %.0f) %s\n", finding.start, finding.pos.x, finding.pos.y, finding.pos.z,
                            finding.text.c_str());
    }
    // The time is that of the threads together: 5000 ms on 2 threads for 4000 simulated seconds
    // are 2.5 ms for each.
    std::printf(
        "  %-20s %d of %zu arrived and stayed on the road, %d more fail where no whole road is built; %d times from over 90 to "
        "under 30 km/h within 3 s; %.1f km, %.2f ms per simulated second\n",
        autopilotModeName(mode), arrived, runs.size(), atGaps, stops, metres / 1000, kThreads * took.count() / seconds);
}

// The same routes in drive mode, with its navigation. Whoever follows a legal route breaks no rule: neither in the eyes of those
// who know it, nor of those who only see the car.
void driveLive(const Network& map, const GeoCache& geo, const std::vector<TestRoute>& routes, bool list) {
    constexpr float kFrame = 1 / 50.f;
    struct Result {
        bool arrived = false, atGap = false;
        float distance = 0;
        // Breaches by rule: `knowing` as the session counts them, `watching` as the separate
        // watcher does.
        std::array<int, TrafficRules::kRuleCount> knowing{}, watching{};
    };
    std::vector<Result> results(routes.size());
    std::mutex printing;
    shareOut(routes.size(), [&] {
        // Made once per thread and used for every route that thread takes, so threads share no
        // router.
        return [&, router = LaneRouter(map, geo)](size_t i) {
            DriveSession session(map, geo, router);
            session.navigation.waitForPlans = true;
            glm::vec3 pos, dir;
            pointPosition(map, geo, routes[i].points[0], pos, &dir);
            session.park(pos, headingAlong(dir));
            RoutePlan plan = router.plan(routes[i].points);
            // Enough for an average of 2 m/s and a minute more: 1000 m get 560 s. Has to be read
            // before the plan is moved away below.
            const float limit = plan.length() / 2 + 60;
            session.navigation.follow(routes[i].points, "route", 1, std::move(plan));
            session.setAutopilot(true);
            // Never gets a route to follow. The watcher is handed this one instead of the
            // session's navigation, so it judges the car without knowing where it is going.
            const Navigation nowhere(map, geo, router);
            TrafficRules watcher(map, geo, router);
            DriveLog seen;
            // Ends when the autopilot is no longer on or the time is up. Neither says whether the
            // car arrived, so the navigation is asked afterwards.
            while (session.autopilot && session.time < limit) {
                session.advance({}, kFrame);
                // Comes after the session's step, so the watcher sees the car where this frame has
                // brought it. Its events go to a log of their own.
                watcher.update(session.car, nowhere, session.time, kFrame, seen);
            }
            const bool arrived = session.navigation.arrived();
            const bool gap = !arrived && failsAtGap(routes[i], session.car.pos);
            results[i] = {arrived, gap, static_cast<float>(session.distance), session.rules.breaches, watcher.breaches};
            if (!list) return;
            // Held until the job ends, so the lines of one route stay together. The routes
            // themselves appear in the order in which they finish.
            const std::lock_guard lock(printing);
            if (!arrived)
                std::printf("    %s%s: stands at (%.0f, %.0f, %.0f) after %.0f m\n", gap ? "(gap) " : "",
                            nameOf(routes[i]).c_str(), session.car.pos.x, session.car.pos.y, session.car.pos.z, session.distance);
            for (const DriveLog* log : std::initializer_list<const DriveLog*>{&session.log, &seen})
                for (const DriveEvent& event : log->events)
                    if (event.breach)
                        std::printf("    %s%.0f s: %s\n", log == &seen ? "(watching) " : "", event.time, event.text.c_str());
        };
    });
    Result sum;
    int arrived = 0, atGaps = 0;
    for (const Result& result : results) {
        arrived += result.arrived;
        atGaps += result.atGap;
        sum.distance += result.distance;
        for (int rule = 0; rule < TrafficRules::kRuleCount; ++rule) {
            sum.knowing[rule] += result.knowing[rule];
            sum.watching[rule] += result.watching[rule];
        }
    }
    // The names in this text stand for the indices of the rules in ascending order, as the two
    // loops below print them. Whoever changes the rules must change the text too.
    std::printf(
        "  Drive mode           %d of %zu arrived, %d more fail where no whole road is built; %.1f km. Against a lane, forbidden "
        "turns, solid lines, speeding, off the "
        "road:",
        arrived, routes.size(), atGaps, sum.distance / 1000);
    for (const int count : sum.knowing) std::printf(" %d", count);
    std::printf("; to a watcher");
    for (const int count : sum.watching) std::printf(" %d", count);
    std::printf("\n");
}

// A quarter of a circle, as somebody would draw it.
Network motorwayBend(float radius) {
    // Steps of 90 / 16 = 5.625 degrees, which makes 17 points with both ends.
    constexpr int kPoints = 16;
    constexpr float kEdge = 100, kLimit = 130;  // m, km/h
    Network map;
    // The bend lies between 0 and `radius` on both axes, so the terrain reaches 100 m beyond it on
    // every side: for a radius of 500 from -100 to 600.
    map.terrain.originX = map.terrain.originZ = -kEdge;
    map.terrain.setSize(radius + 2 * kEdge, radius + 2 * kEdge);
    std::vector<glm::vec3> points;
    for (int i = 0; i <= kPoints; ++i) {
        const float angle = glm::half_pi<float>() * i / kPoints;
        points.push_back({radius * std::sin(angle), 0, radius * std::cos(angle)});
    }
    Road& road = *map.road(map.addRoad(map.addNode(points.front()), map.addNode(points.back()), builtinProfile("Highway 3+3")));
    // The two ends are already nodes, so only the 15 points between them become control points.
    road.ctrl.assign(points.begin() + 1, points.end() - 1);
    for (Lane& lane : road.profile.lanes) lane.speed = kLimit;
    return map;
}

// All modes drive the same routes, so their results can be compared.
void driveAll(const char* name, const Network& map, const GeoCache& geo, const Options& options) {
    const auto routes = randomRoutes(map, geo, options);
    std::printf("%s: %zu roads\n", name, map.roads.size());
    for (int mode = 0; mode < kAutopilotModeCount; ++mode)
        if (options.mode < 0 || options.mode == mode) drive(map, geo, routes, static_cast<AutopilotMode>(mode), options.list);
    if (options.mode < 0 || options.mode == kAutopilotModeCount) driveLive(map, geo, routes, options.list);
}

}  // namespace

// The first map that cannot be opened ends the program with 1. Maps after it and the bend are then
// not driven.
int main(int argc, char** argv) {
    const Options options = optionsFrom(argc, argv);
    findAssets(argv[0]);
    for (const std::string& path : options.maps) {
        Network map;
        GeoCache geo;
        if (!openMap(path, map, geo)) return 1;
        driveAll(path.c_str(), map, geo, options);
    }
    if (options.bend > 0) {
        const Network map = motorwayBend(static_cast<float>(options.bend));
        GeoCache geo;
        // The same preparation that `openMap` gives to maps from files.
        geo.gpu = false;
        geo.update(map);
        driveAll("a motorway in a bend", map, geo, options);
    }
}
