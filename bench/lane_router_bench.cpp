// How the time to plan a route grows with the map: from corner to corner of a city, and between two places that lie equally
// far apart in cities of any size.

#include <benchmark/benchmark.h>

#include "geometry/geo_cache.h"
#include "support/maps.h"
#include "topology/lane_router.h"

namespace {

struct City {
    Network map;
    GeoCache geo;

    explicit City(int blocks) : map(cityMap(blocks)) {
        geo.gpu = false;
        geo.update(map);
    }
};

void planBetween(benchmark::State& state, const City& city, const Road& from, const Road& to) {
    const LaneRouter router(city.map, city.geo);
    const std::vector<ScenarioPoint> waypoints = {{from.id, 2, 50, 0}, {to.id, 2, 50, 0}};
    router.plan(waypoints);  // the movements at the nodes are computed once for each router
    for (auto _ : state) {
        const RoutePlan plan = router.plan(waypoints);
        if (!plan.complete) state.SkipWithError(plan.error.c_str());
        benchmark::DoNotOptimize(plan.legs.data());
    }
    state.counters["roads"] = static_cast<double>(city.map.roads.size());
    state.SetComplexityN(static_cast<int64_t>(city.map.roads.size()));
}

void PlanAcrossTheCity(benchmark::State& state) {
    const City city(static_cast<int>(state.range(0)));
    planBetween(state, city, city.map.roads.front(), city.map.roads.back());
}
BENCHMARK(PlanAcrossTheCity)->RangeMultiplier(2)->Range(8, 128)->Unit(benchmark::kMillisecond)->Complexity();

void PlanToTheNextStreets(benchmark::State& state) {
    const City city(static_cast<int>(state.range(0)));
    planBetween(state, city, city.map.roads[0], city.map.roads[8]);
}
BENCHMARK(PlanToTheNextStreets)->RangeMultiplier(2)->Range(8, 128)->Unit(benchmark::kMillisecond);

// What every edit costs: a new router, and the movements that its first route needs.
void FirstPlanOfANewRouter(benchmark::State& state) {
    const City city(static_cast<int>(state.range(0)));
    const std::vector<ScenarioPoint> waypoints = {{city.map.roads.front().id, 2, 50, 0}, {city.map.roads.back().id, 2, 50, 0}};
    for (auto _ : state) benchmark::DoNotOptimize(LaneRouter(city.map, city.geo).plan(waypoints).length());
    state.SetComplexityN(static_cast<int64_t>(city.map.roads.size()));
}
BENCHMARK(FirstPlanOfANewRouter)->RangeMultiplier(2)->Range(8, 128)->Unit(benchmark::kMillisecond)->Complexity();

}  // namespace
