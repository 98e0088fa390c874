// How much faster than real time scenarios play: a second of traffic in small and large cities, and a whole judged run.

#include <benchmark/benchmark.h>

#include "scenario/scenario_run.h"
#include "support/stage.h"

namespace {

Scenario trafficOf(int vehicles) {
    Scenario scenario;
    scenario.traffic.vehicles = vehicles;
    return scenario;
}

void playSecond(benchmark::State& state, int blocks, int vehicles) {
    const Stage city(cityMap(blocks));
    ScenarioSim sim(city.map, city.geo, trafficOf(vehicles));
    for (auto _ : state)
        for (int i = 0; i < 20; ++i) sim.step(kRunStep);
    state.counters["vehicles"] = static_cast<double>(sim.traffic().size());
    state.counters["roads"] = static_cast<double>(city.map.roads.size());
}

void ASecondOfTraffic(benchmark::State& state) { playSecond(state, 16, static_cast<int>(state.range(0))); }
BENCHMARK(ASecondOfTraffic)->Arg(50)->Arg(100)->Arg(200)->Arg(400)->Unit(benchmark::kMillisecond);

// A step costs what drives, not what lies around.
void ASecondInALargerCity(benchmark::State& state) { playSecond(state, static_cast<int>(state.range(0)), 100); }
BENCHMARK(ASecondInALargerCity)->Arg(8)->Arg(32)->Arg(128)->Unit(benchmark::kMillisecond);

void AJudgedRunOfHalfAMinute(benchmark::State& state) {
    const Stage city(cityMap(16));
    Scenario scenario = trafficOf(static_cast<int>(state.range(0)));
    scenario.actors = {actorAt(city.map.roads[0], 2, 20, 10)};
    scenario.actors[0].ego = true;
    scenario.criteria.resize(1);
    for (auto _ : state) benchmark::DoNotOptimize(runScenario(city.map, city.geo, scenario, kRunStep, {}).passed());
}
BENCHMARK(AJudgedRunOfHalfAMinute)->Arg(0)->Arg(200)->Unit(benchmark::kMillisecond);

}  // namespace
