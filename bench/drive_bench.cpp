// What driving costs on maps of any size: to begin, and for each picture.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>

#include "drive/drive_session.h"
#include "scenario/scenario_points.h"
#include "support/maps.h"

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
        while (!drive.navigation.guided()) drive.advance({}, 1 / 60.f);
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

// Two minutes across the city, with the longest single frame.
void DriveAFrame(benchmark::State& state) {
    const City city(static_cast<int>(state.range(0)));
    DriveSession drive(city.map, city.geo, city.router);
    startDrive(city, drive);
    double longest = 0;
    for (auto _ : state) {
        const double start = workDone();
        drive.advance({}, 1 / 60.f);
        longest = std::max(longest, workDone() - start);
    }
    state.counters["longest_ms"] = longest;
    state.counters["roads"] = static_cast<double>(city.map.roads.size());
}
BENCHMARK(DriveAFrame)->Arg(16)->Arg(159)->Iterations(7200)->Unit(benchmark::kMicrosecond);

}  // namespace
