// What driving costs on maps of any size: to begin, and for each picture.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>

#include "drive/drive_session.h"
#include "scenario/scenario_points.h"
#include "support/stage.h"

namespace {

struct City {
    Network map;
    GeoCache geo;
    LaneRouter router;

    explicit City(int blocks) : map(onWideGround(cityMap(blocks))), geo(built(map)), router(map, geo) {}
    static Network onWideGround(Network map) {
        map.terrain.cell = 40;
        return map;
    }
    static GeoCache built(const Network& map) {
        GeoCache geo;
        geo.gpu = false;
        geo.update(map);
        return geo;
    }
};

void startDrive(const City& city, DriveSession& drive) {
    glm::vec3 pos, dir;
    pointPosition(city.map, city.geo, {city.map.roads.front().id, 2, 30, 0}, pos, &dir);
    drive.park(pos, headingAlong(dir));
    drive.navigation.follow({{city.map.roads.back().id, 2, 50, 0}}, "Across the city");
    drive.setAutopilot(true);
    drive.advance({}, 1 / 60.f);
}

void BeginADrive(benchmark::State& state) {
    const City city(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        DriveSession drive(city.map, city.geo, city.router);
        startDrive(city, drive);
        state.PauseTiming();  // the route is still being planned in the background
        while (!drive.navigation.hasPlan()) drive.advance({}, 1 / 60.f);
        state.ResumeTiming();
    }
    state.counters["roads"] = static_cast<double>(city.map.roads.size());
}
BENCHMARK(BeginADrive)->Arg(16)->Arg(159)->Unit(benchmark::kMillisecond);

// Of this thread alone: other programs may run, too.
double workDone() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return 1e3 * double(time.tv_sec) + 1e-6 * double(time.tv_nsec);  // ms
}

void driveFrames(benchmark::State& state, const City& city, DriveSession& drive) {
    double longest = 0;
    for (auto _ : state) {
        const double start = workDone();
        drive.advance({}, 1 / 60.f);
        longest = std::max(longest, workDone() - start);
    }
    state.counters["longest_ms"] = longest;
    state.counters["roads"] = static_cast<double>(city.map.roads.size());
}

// Two minutes across the city, with the longest single frame.
void DriveAFrame(benchmark::State& state) {
    const City city(static_cast<int>(state.range(0)));
    DriveSession drive(city.map, city.geo, city.router);
    startDrive(city, drive);
    driveFrames(state, city, drive);
}
BENCHMARK(DriveAFrame)->Arg(16)->Arg(159)->Iterations(7200)->Unit(benchmark::kMicrosecond);

// Twelve actors, a hundred vehicles and a criterion of each kind.
Scenario busyScenario(const Network& map) {
    Scenario scenario;
    scenario.duration = 3600;
    scenario.traffic.vehicles = 100;
    for (int i = 0; i < 12; ++i) scenario.actors.push_back(actorAt(map.roads[3 * i], 2, 30, 8));
    scenario.actors[0].ego = true;
    for (int i = 0; i < kCriterionKindCount; ++i) {
        ScenarioCriterion& criterion = scenario.criteria.emplace_back();
        criterion.kind = static_cast<ScenarioCriterion::Kind>(i);
        criterion.at = {map.roads.back().id, 2, 50, 0};
        if (criterion.kind == ScenarioCriterion::Kind::SeenInTime) criterion.actor = 1;
    }
    return scenario;
}

// Half a minute and five: no frame takes longer because the drive does.
void DriveAScenario(benchmark::State& state) {
    const City city(16);
    const Scenario scenario = busyScenario(city.map);
    DriveSession drive(city.map, city.geo, city.router);
    startDrive(city, drive);
    drive.play(scenario, {});
    driveFrames(state, city, drive);
}
BENCHMARK(DriveAScenario)->Iterations(1800)->Unit(benchmark::kMicrosecond);
BENCHMARK(DriveAScenario)->Iterations(18000)->Unit(benchmark::kMicrosecond);

}  // namespace
