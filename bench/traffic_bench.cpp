// Ten minutes of background traffic on a map of your own, named by the environment variable KORVANTIS_MAP: how long they take,
// and how smoothly everybody drives.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <deque>
#include <glm/geometric.hpp>

#include "document/map_file.h"
#include "model/plane.h"
#include "scenario/scenario_run.h"

namespace {

constexpr float kDuration = 600;  // s
constexpr float kJump = 12;       // m; further, and a vehicle has come back onto the map elsewhere

struct Sights {
    float sideways = 0;   // m, the longest step to the side
    double standing = 0;  // vehicles and steps
    int driving = 0, pulled = 0;
    int hardBraking = 0;  // times that somebody begins to

    void watch(const std::vector<ActorFrame>& before, const std::vector<ActorFrame>& now) {
        feel(now);
        for (size_t i = 0; i < now.size(); ++i) {
            if (!now[i].active || !before[i].active) continue;
            standing += now[i].speed < 0.1f;
            const glm::vec2 step = inPlan(now[i].pos - before[i].pos), way = inPlan(now[i].dir + before[i].dir);
            if (glm::length(step) < kJump && glm::length(way) > 0.1f)
                sideways = std::max(sideways, std::abs(way.x * step.y - way.y * step.x) / glm::length(way));
        }
    }

private:
    // What their passengers do: over half a second, for ways through junctions have corners.
    void feel(const std::vector<ActorFrame>& now) {
        constexpr size_t kSteps = 10;
        constexpr float kPull = 4, kHard = 6;  // m/s^2
        past_.push_back(now);
        if (past_.size() <= kSteps) return;
        const std::vector<ActorFrame>&then = past_.front(), &last = past_[kSteps - 1];
        for (size_t i = 0; i < now.size(); ++i) {
            const float way = glm::distance(inPlan(now[i].pos), inPlan(then[i].pos)), time = kSteps * kRunStep;
            if (!now[i].active || !then[i].active || way > kJump + now[i].speed * time || now[i].speed < 1) continue;
            ++driving;
            pulled += std::abs(turnAngle(inPlan(then[i].dir), inPlan(now[i].dir))) * way / (time * time) > kPull;
            hardBraking += now[i].accel < -kHard && last[i].accel >= -kHard;
        }
        past_.pop_front();
    }

    std::deque<std::vector<ActorFrame>> past_;
};

void TenMinutesOfTraffic(benchmark::State& state) {
    const char* file = std::getenv("KORVANTIS_MAP");
    Network map;
    std::string error = "KORVANTIS_MAP names no map";
    if (!file || !loadNetwork(map, file, &error)) return state.SkipWithError(error.c_str());
    GeoCache geo;
    geo.gpu = false;
    geo.update(map);
    Scenario scenario;
    scenario.traffic.vehicles = static_cast<int>(state.range(0));
    for (auto _ : state) {
        ScenarioSim sim(map, geo, scenario);
        Sights sights;
        while (sim.time() < kDuration) {
            state.PauseTiming();
            const std::vector<ActorFrame> before = sim.traffic();
            state.ResumeTiming();
            sim.step(kRunStep);
            state.PauseTiming();
            sights.watch(before, sim.traffic());
            state.ResumeTiming();
        }
        state.counters["sideways (m)"] = sights.sideways;
        const double vehicles = std::max<double>(sim.traffic().size(), 1);
        state.counters["still there"] = std::ranges::count(sim.traffic(), true, &ActorFrame::active);
        state.counters["pulled sideways (%)"] = 100.0 * sights.pulled / std::max(sights.driving, 1);
        state.counters["brakes hard (1/h)"] = sights.hardBraking * 3600 / kDuration / vehicles;
        state.counters["standing (%)"] = 100 * sights.standing * kRunStep / kDuration / vehicles;
    }
}
BENCHMARK(TenMinutesOfTraffic)->Arg(200)->Unit(benchmark::kMillisecond)->Iterations(1);

}  // namespace
