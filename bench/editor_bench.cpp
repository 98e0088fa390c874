// What one frame of the editor costs on a town and on a city: a scripted pointer, without drawing. The goal is 16 ms; the ratio
// of the two only shows the trend.

#include <GLFW/glfw3.h>
#include <benchmark/benchmark.h>

#include <map>
#include <memory>

#include "editor/camera_input.h"
#include "editor/delete.h"
#include "editor/editor.h"
#include "editor/tool_table.h"
#include "editor/undo.h"
#include "services/input.h"
#include "support/editor_screen.h"
#include "support/maps.h"

namespace {

// Each benchmark plays one gesture of the user on a whole editor, by moving the pointer, clicking
// or editing and letting frames pass. The editors are built once for each size and shared by all
// benchmarks, so each one chooses the tool it needs and takes back what it changed. Where an edit
// is undone in the loop, the measured time covers the edit, the undo and the frames between.
constexpr int kTown = 16, kCity = 158;  // blocks across: 500 and 49,612 roads

// Every sixth street runs through a tunnel, as in a hilly city.
Network hillyCity(int blocks) {
    Network map = cityMap(blocks);
    for (size_t i = 0; i < map.roads.size(); i += 6) map.tunnels.push_back({map.nextId++, map.roads[i].id, 30, 60, 0, false});
    return map;
}

struct Desk {
    explicit Desk(int blocks) : screen(hillyCity(blocks), {1600, 1000}) {
        Editor& editor = screen.editor;
        set2D(editor, true);
        // In a grid of 16 by 16 nodes stored row by row this is 128 + 8 = 136, in row 8 and column
        // 8. Half the nodes alone would lead to the edge of the map.
        const glm::vec3 middle = editor.network.nodes[editor.network.nodes.size() / 2 + size_t(blocks) / 2].pos;
        editor.camera.target = middle;
        editor.camera.halfHeight = 200;
        // A few frames pass here, so that the work of the first ones isn't measured.
        for (int i = 0; i < 5; ++i) screen.frame();
    }
    void pointAt(const glm::vec3& place) {
        glm::vec2 px;
        screen.editor.project(place, px);
        screen.point(px.x, px.y);
    }

    EditorScreen screen;
};

Desk& desk(int blocks) {
    // Kept until the program ends, since building a city takes long. The pointer is empty on first
    // use of a size.
    static std::map<int, std::unique_ptr<Desk>> desks;
    std::unique_ptr<Desk>& one = desks[blocks];
    if (!one) one = std::make_unique<Desk>(blocks);
    return *one;
}

void Hover(benchmark::State& state) {
    Desk& d = desk(int(state.range(0)));
    switchTool(d.screen.editor, Tool::Select);
    float x = 700;
    // The pointer moves in every frame, from 700 to 1003 and back to 700, so that no frame finds
    // it at rest.
    for (auto _ : state) d.screen.point(x = x > 1000 ? 700 : x + 3, 500);
}

void DragNode(benchmark::State& state) {
    Desk& d = desk(int(state.range(0)));
    switchTool(d.screen.editor, Tool::Select);
    // The camera looks at a node, so this puts the pointer on it, and the press below takes hold
    // of it.
    d.pointAt(d.screen.editor.camera.target);
    input::button(0, true);
    d.screen.frame();
    float x = 810;
    for (auto _ : state) d.screen.point(x = x > 900 ? 810 : x + 2, 520);
    // The button is released and a frame passes before the undo, so that the drag is over when it
    // is taken back.
    input::button(0, false);
    d.screen.frame();
    d.screen.editor.undo();
    d.screen.frame();
}

void DrawRoad(benchmark::State& state) {
    Desk& d = desk(int(state.range(0)));
    switchTool(d.screen.editor, Tool::Roads);
    d.screen.click(830, 530);
    float x = 840;
    for (auto _ : state) d.screen.point(x = x > 1000 ? 840 : x + 2, 560);
    // The road was begun with one click and never finished, so the tool is stopped instead of
    // undoing.
    stopTool(d.screen.editor);
    d.screen.frame();
}

void MoveAndUndo(benchmark::State& state) {
    Desk& d = desk(int(state.range(0)));
    Editor& editor = d.screen.editor;
    const uint32_t node = editor.network.nodes[editor.network.nodes.size() / 2].id;
    for (auto _ : state) {
        edit(editor, [&](Network& map) {
            map.node(node)->pos.x += 1;
            return true;
        });
        d.screen.frame();
        editor.undo();
        d.screen.frame();
    }
}

void DeleteAndUndo(benchmark::State& state) {
    Desk& d = desk(int(state.range(0)));
    Editor& editor = d.screen.editor;
    const uint32_t road = editor.network.roads[editor.network.roads.size() / 2].id;
    for (auto _ : state) {
        // Selected anew in each round, as the road was deleted in the last one and came back with
        // the undo.
        editor.sel = {SelKind::Road, road, -1};
        deleteSelection(editor);
        d.screen.frame();
        editor.undo();
        d.screen.frame();
    }
}

void SculptAndUndo(benchmark::State& state) {
    Desk& d = desk(int(state.range(0)));
    Editor& editor = d.screen.editor;
    switchTool(editor, Tool::Terrain);
    for (auto _ : state) {
        d.screen.click(830, 530);
        editor.undo();
        d.screen.frame();
    }
}

void sizes(benchmark::internal::Benchmark* benchmark) {
    benchmark->ArgName("blocks")->Arg(kTown)->Arg(kCity)->Unit(benchmark::kMillisecond);
}
BENCHMARK(Hover)->Apply(sizes);
BENCHMARK(DragNode)->Apply(sizes);
BENCHMARK(DrawRoad)->Apply(sizes);
BENCHMARK(MoveAndUndo)->Apply(sizes);
BENCHMARK(DeleteAndUndo)->Apply(sizes);
BENCHMARK(SculptAndUndo)->Apply(sizes);

}  // namespace
