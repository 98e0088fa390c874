// How the marks over the map keep up with it: one frame over a city and over one ten times as large, near and far, with nothing
// and with everything selected.

#include <benchmark/benchmark.h>

#include <map>

#include "editor/camera_input.h"
#include "editor/editor.h"
#include "support/imgui_frames.h"
#include "support/maps.h"

namespace {

constexpr int kTown = 50, kCity = 158;  // blocks across: 4,900 and 49,612 roads

const GeoCache& builtCity(int blocks) {
    static std::map<int, GeoCache> cities;
    GeoCache& geometry = cities[blocks];
    geometry.gpu = false;
    geometry.update(cityMap(blocks));
    return geometry;
}

// Arguments: blocks, metres from the middle of the picture to its top, whether all is selected.
void OverlayFrame(benchmark::State& state) {
    const int blocks = int(state.range(0));
    ImGuiFrames frames;
    Renderer renderer;
    Editor editor(renderer);
    editor.network = cityMap(blocks);
    editor.geoCache = builtCity(blocks);
    editor.viewportSize = {1600, 1000};
    set2D(editor, true);
    editor.camera.target = {50.f * blocks, 0, 50.f * blocks};
    editor.camera.halfHeight = float(state.range(1));
    if (state.range(2))
        for (const Node& node : editor.network.nodes) editor.selectedPoints.push_back({SelKind::Node, node.id});
    for (auto _ : state) frames.frame([&] { editor.overlay(); });
    state.counters["roads"] = double(editor.network.roads.size());
}
BENCHMARK(OverlayFrame)
    ->ArgNames({"blocks", "view", "selected"})
    ->ArgsProduct({{kTown, kCity}, {200, 8000}, {0, 1}})
    ->Unit(benchmark::kMillisecond);

}  // namespace
