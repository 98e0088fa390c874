// Does the autopilot arrive? Drives random legal routes of maps and counts how they ended:
//   korvantis_autopilot_routes MAP.json... [--routes N] [--mode 0|1|2] [--list]
// Mode 2 is drive mode

#include <array>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <glm/geometric.hpp>
#include <map>
#include <mutex>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "document/map_file.h"
#include "drive/autopilot_run.h"
#include "drive/drive_session.h"
#include "model/catalog.h"
#include "scenario/scenario_points.h"

namespace {

// Each map is loaded once, its routes are drawn once, and the same routes are then driven in every
// chosen mode, so that the modes can be compared. The work on a route falls to a few threads,
// which take the next index from an atomic counter and write only to the result of that index. The
// totals are added up after the threads have been joined, and therefore need no lock. With --list,
// the routes that went wrong are printed one by one as well.
constexpr float kShortestRoute = 300;  // m
// This is also the factor that turns elapsed time into computing time in the summary of drive().
constexpr unsigned kThreads = 2;

struct Options {
    std::vector<std::string> maps;
    int routes = 60;
    int mode = -1;  // -1 = all
    bool list = false;
};

Options optionsFrom(int argc, char** argv) {
    Options options;
    for (int i = 1; i < argc; ++i) {
        // The test of i + 1 keeps ++i inside argv, and ++i skips the value, so that it isn't taken
        // for a map.
        if (!std::strcmp(argv[i], "--routes") && i + 1 < argc) {
            options.routes = std::atoi(argv[++i]);
        } else if (!std::strcmp(argv[i], "--mode") && i + 1 < argc) {
            options.mode = std::atoi(argv[++i]);
        } else if (!std::strcmp(argv[i], "--list")) {
            options.list = true;
        } else {
            options.maps.push_back(argv[i]);
        }
    }
    return options;
}

// A way that jumps through a junction cannot be driven, whoever drives.
bool unbroken(const AssistWay& way) {
    constexpr float kGap = 15;  // m
    // Starting at 1 lets a way of no point or of one point pass. Only gaps that touch a junction
    // count: from 100 m to 112 m is fine, from 100 m to 118 m is a jump if either end lies in a
    // junction, and on the open road both pass.
    for (size_t i = 1; i < way.points.size(); ++i)
        if ((way.points[i].junction || way.points[i - 1].junction) && way.points[i].at - way.points[i - 1].at > kGap)
            return false;
    return true;
}

std::vector<std::vector<ScenarioPoint>> randomRoutes(const Network& map, const GeoCache& geo, int count) {
    const LaneRouter router(map, geo);
    // The fixed seed gives the same routes for the same map in each run, so that results can be
    // compared from one run to the next.
    std::mt19937 random(1);
    const auto place = [&] {
        while (true) {
            const Road& road = map.roads[random() % map.roads.size()];
            const int lane = static_cast<int>(random() % road.profile.lanes.size());
            float s0 = 0, s1 = 0;
            // Lanes without traffic and roads without a usable span are drawn again. The span must
            // be asked before the next line, which needs s0 and s1.
            if (!trafficLane(road.profile.lanes[lane]) || !router.span(road.id, s0, s1)) continue;
            // The fraction runs from 0.00 to 0.99, so the end of the span is never drawn. With a
            // span from 10 m to 110 m and a draw of 25, the place lies at 35 m.
            return ScenarioPoint{road.id, lane, s0 + (s1 - s0) * float(random() % 100) / 100, 0};
        }
    };
    std::vector<std::vector<ScenarioPoint>> routes;
    int broken = 0;
    // The limit ends the search on maps with few long routes: for 60 routes it gives up after 6000
    // tries. The result may then hold fewer routes than asked for.
    for (int tries = 0; static_cast<int>(routes.size()) < count && tries < 100 * count; ++tries) {
        // Braces evaluate from left to right, so the start is drawn before the destination with
        // any compiler.
        const std::vector<ScenarioPoint> route = {place(), place()};
        const RoutePlan plan = router.plan(route);
        // Incomplete and short routes are dropped silently, only the broken ones are counted for
        // the message below.
        if (!plan.complete || plan.length < kShortestRoute) continue;
        if (unbroken(assistWay(map, router, plan.legs))) {
            routes.push_back(route);
        } else {
            ++broken;
        }
    }
    if (broken) std::printf("  %d routes left out: their way jumps through a junction\n", broken);
    return routes;
}

void drive(const Network& map, const GeoCache& geo, const std::vector<std::vector<ScenarioPoint>>& routes, AutopilotMode mode,
           bool list) {
    // Sized before the threads start, since each run is stored at the index of its route and the
    // vector must not grow meanwhile.
    std::vector<AutopilotRun> runs(routes.size());
    std::atomic<size_t> next = 0;
    const auto start = std::chrono::steady_clock::now();
    {
        // The block ends the life of the threads: a jthread joins when it is destroyed, so the
        // time below is taken, and the runs are read, only when all are done.
        std::vector<std::jthread> threads;
        for (unsigned t = 0; t < kThreads; ++t)
            threads.emplace_back([&] {
                // next++ hands out each index once, so no two threads drive the same route, and a
                // thread that had short routes simply takes more of them.
                for (size_t i = next++; i < routes.size(); i = next++)
                    runs[i] = runAutopilot(map, geo, {.mode = mode, .route = routes[i]});
            });
    }
    const std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - start;

    float seconds = 0, metres = 0;
    int offRoad = 0, arrived = 0;
    std::map<std::string, int> endings;
    for (size_t i = 0; i < runs.size(); ++i) {
        const AutopilotRun& run = runs[i];
        bool left = false;
        // One finding off the road is enough to mark the whole run, wherever it happened.
        for (const ApFinding& finding : run.report.findings) left |= finding.kind == ApFinding::Kind::OffRoad;
        seconds += run.report.time;
        metres += run.report.distance;
        // An arrival counts in one of the two sums, depending on whether the car left the road. A
        // run that didn't finish is in neither and shows only among the endings.
        arrived += run.finished && !left;
        offRoad += run.finished && left;
        ++endings[run.ending];
        // The sums above must come first, as this skips the rest of the loop for clean arrivals,
        // and for everything without --list.
        if (!list || (run.finished && !left)) continue;
        const glm::vec3 at = run.frames.back().car.pos;
        std::printf("    road %u lane %d s %.0f to road %u lane %d s %.0f: %s (%.0f, %.0f, %.0f) after %.0f m\n",
                    routes[i][0].road, routes[i][0].lane, routes[i][0].s, routes[i][1].road, routes[i][1].lane, routes[i][1].s,
                    run.ending.c_str(), at.x, at.y, at.z, run.report.distance);
        for (const ApFinding& finding : run.report.findings)
            if (finding.kind == ApFinding::Kind::OffRoad || finding.kind == ApFinding::Kind::Impact)
                std::printf("        %.0f s (%.0f, %.0f, %.0f) %s\n", finding.start, finding.pos.x, finding.pos.y, finding.pos.z,
                            finding.text.c_str());
    }
    // Time is multiplied by the threads, as they share the work: 3000 ms on 2 threads for 6000
    // simulated seconds make 1 ms for each.
    std::printf("  %-20s %d of %zu arrived and stayed on the road, %d more arrived; %.1f km, %.2f ms per simulated second\n",
                autopilotModeName(mode), arrived, runs.size(), offRoad, metres / 1000, kThreads * took.count() / seconds);
    for (const auto& [ending, count] : endings) std::printf("      %3d  %s\n", count, ending.c_str());
}

// The same routes in drive mode, with its navigation. Whoever follows a legal route breaks no rule: neither in the eyes of those
// who know it, nor of those who only see the car.
void driveLive(const Network& map, const GeoCache& geo, const std::vector<std::vector<ScenarioPoint>>& routes, bool list) {
    constexpr float kFrame = 1 / 50.f;
    struct Result {
        bool arrived = false;
        float distance = 0;
        std::array<int, TrafficRules::kRuleCount> knowing{}, watching{};
    };
    // Like the runs in drive(), one slot for each route, so that storing a result takes no lock.
    std::vector<Result> results(routes.size());
    std::atomic<size_t> next = 0;
    std::mutex printing;
    const auto work = [&] {
        // Made once for each thread and used for all routes that this thread takes.
        const LaneRouter router(map, geo);
        for (size_t i = next++; i < routes.size(); i = next++) {
            DriveSession session(map, geo, router);
            session.navigation.wait = true;
            glm::vec3 pos, dir;
            pointPosition(map, geo, routes[i][0], pos, &dir);
            // The car starts on the lane of the first point and faces the way that pointPosition
            // reports there.
            session.park(pos, headingAlong(dir));
            RoutePlan plan = router.plan(routes[i]);
            // Read before the plan is moved away below. The limit grants a minute and half a
            // second for each metre, so a route of 1200 m may take 660 s. A car that is stuck thus
            // ends the loop, too.
            const float limit = plan.length / 2 + 60;
            session.navigation.follow(routes[i], "route", 1, std::move(plan));
            session.setAutopilot(true);
            // This navigation is never given a route. The watcher judges the same car by it, and
            // so knows nothing of where the car is meant to go.
            const Navigation nowhere(map, geo, router);
            TrafficRules watcher(map, geo, router);
            DriveLog seen;
            while (session.autopilot && session.time < limit) {
                session.advance({}, kFrame);
                // After the advance, so that the watcher sees the car as this frame left it, with
                // the same clock and the same step.
                watcher.update(session.car, nowhere, session.time, kFrame, seen);
            }
            results[i] = {session.navigation.arrived(), session.distance, session.rules.breaches, watcher.breaches};
            if (!list) continue;
            // Held until the end of the round, so that the lines of one route stay together.
            // Routes are listed in the order in which they finish.
            const std::lock_guard lock(printing);
            if (!session.navigation.arrived())
                std::printf("    road %u lane %d s %.0f to road %u lane %d s %.0f: stands at (%.0f, %.0f, %.0f) after %.0f m\n",
                            routes[i][0].road, routes[i][0].lane, routes[i][0].s, routes[i][1].road, routes[i][1].lane,
                            routes[i][1].s, session.car.pos.x, session.car.pos.y, session.car.pos.z, session.distance);
            // First what the session's own rules noted, then what the watcher saw, which is marked
            // in front.
            for (const DriveLog* log : std::initializer_list<const DriveLog*>{&session.log, &seen})
                for (const DriveEvent& event : log->events)
                    if (event.breach)
                        std::printf("    %s%.0f s: %s\n", log == &seen ? "(watching) " : "", event.time, event.text.c_str());
        }
    };
    {
        std::vector<std::jthread> threads;
        for (unsigned t = 0; t < kThreads; ++t) threads.emplace_back(work);
    }
    Result sum;
    int arrived = 0;
    for (const Result& result : results) {
        arrived += result.arrived;
        sum.distance += result.distance;
        // Both arrays are indexed by rule, so each is added up place by place and printed in that
        // order.
        for (int rule = 0; rule < TrafficRules::kRuleCount; ++rule) {
            sum.knowing[rule] += result.knowing[rule];
            sum.watching[rule] += result.watching[rule];
        }
    }
    std::printf(
        "  Drive mode           %d of %zu arrived; %.1f km. Against a lane, forbidden turns, solid lines, speeding, off the "
        "road:",
        arrived, routes.size(), sum.distance / 1000);
    for (const int count : sum.knowing) std::printf(" %d", count);
    std::printf("; to a watcher");
    for (const int count : sum.watching) std::printf(" %d", count);
    std::printf("\n");
}

}  // namespace

int main(int argc, char** argv) {
    const Options options = optionsFrom(argc, argv);
    initCatalog((std::filesystem::path(argv[0]).parent_path() / "assets").string());
    for (const std::string& path : options.maps) {
        Network map;
        std::string error;
        // The first map that can't be read ends the program, and the maps after it are not driven.
        if (!loadNetwork(map, path, &error)) {
            std::fprintf(stderr, "%s: %s\n", path.c_str(), error.c_str());
            return 1;
        }
        GeoCache geo;
        // Set before the update, as this program opens no window to draw in.
        geo.gpu = false;
        geo.update(map);
        const auto routes = randomRoutes(map, geo, options.routes);
        std::printf("%s: %zu roads\n", path.c_str(), map.roads.size());
        // The numbers below kAutopilotModeCount are the modes of drive(), and the count itself
        // stands for drive mode. A negative mode runs them all.
        for (int mode = 0; mode < kAutopilotModeCount; ++mode)
            if (options.mode < 0 || options.mode == mode) drive(map, geo, routes, static_cast<AutopilotMode>(mode), options.list);
        if (options.mode < 0 || options.mode == kAutopilotModeCount) driveLive(map, geo, routes, options.list);
    }
}
