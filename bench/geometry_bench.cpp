// How the derived geometry keeps up with the map: a full build of a city and of one ten times as large, and the update after
// one junction of either was moved.

#include <benchmark/benchmark.h>
#include <malloc.h>

#include <memory>

#include "geometry/geo_cache.h"
#include "support/maps.h"

namespace {

constexpr int kTown = 50, kCity = 158;  // blocks across: 4,900 and 49,612 roads

void countRoads(benchmark::State& state, const Network& map) { state.counters["roads"] = double(map.roads.size()); }

void BuildEverything(benchmark::State& state) {
    const Network map = cityMap(int(state.range(0)));
    for (auto _ : state) {
        auto geometry = std::make_unique<GeoCache>();
        geometry->gpu = false;
        benchmark::DoNotOptimize(geometry->update(map));
        // Each build gets its memory fresh from the system, or the small one would only ever use its own again.
        state.PauseTiming();
        geometry.reset();
        malloc_trim(0);
        state.ResumeTiming();
    }
    countRoads(state, map);
}
BENCHMARK(BuildEverything)->Arg(kTown)->Arg(kCity)->Unit(benchmark::kMillisecond)->UseRealTime();

void MoveOneNode(benchmark::State& state) {
    const int blocks = int(state.range(0));
    Network map = cityMap(blocks);
    for (size_t i = 0; i < map.roads.size(); i += 10)
        map.decals.push_back({map.nextId++, DecalKind::ArrowStraight, map.roads[i].id, 50});
    GeoCache geometry;
    geometry.gpu = false;
    geometry.update(map);
    Node& node = map.nodes[blocks * blocks / 2 + blocks / 2];
    const std::vector<uint32_t> roads = map.roadsAt(node.id);
    float step = 0.5f;
    for (auto _ : state) {
        node.pos.x += step;
        step = -step;
        geometry.dirtyNodes.insert(node.id);
        geometry.dirtyRoads.insert(roads.begin(), roads.end());
        geometry.decalsDirty = true;
        benchmark::DoNotOptimize(geometry.update(map));
    }
    countRoads(state, map);
}
BENCHMARK(MoveOneNode)->Arg(kTown)->Arg(kCity)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
