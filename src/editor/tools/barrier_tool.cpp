#include "editor/tools/barrier_tool.h"

#include <imgui.h>

#include <algorithm>
#include <cmath>

#include "editor/clicks.h"
#include "editor/editor.h"
#include "editor/picking.h"
#include "editor/selection.h"
#include "editor/tools/structure_picking.h"
#include "editor/tools/structure_tools.h"
#include "editor/tools/tool_preview.h"
#include "geometry/barrier_mesh.h"

namespace {

// The runs that a click would place; none while their far end is missing or too near.
std::vector<Barrier> runsAt(const Editor& editor, const Hit& road, const RoadGeo& geo) {
    if (editor.structureTools->barrierWholeRoad) return planBarriers(editor, road.id, 0, geo.curve.length, road.t);
    const StructureWork& structure = *editor.work->structure;
    if (!structure.pending || structure.pendingRoad != road.id) return {};
    if (std::abs(road.s - structure.pendingS) < kShortestBarrier) return {};
    return planBarriers(editor, road.id, structure.pendingS, road.s, structure.pendingT);
}

void preview(Editor& editor, const std::vector<Barrier>& runs, const RoadGeo& geo) {
    ToolPreview& toolPreview = *editor.work->preview;
    for (const Barrier& run : runs) {
        float from, to;
        if (editor.geoCache.barrierSpan(editor.network, run, from, to))
            buildBarrierMesh(toolPreview.mesh, geo.curve, editor.network.road(run.road)->profile, run, from, to);
    }
    toolPreview.shown = !toolPreview.mesh.surfIndices.empty();
}

// The id of the same run, where it stands already; else 0.
uint32_t standing(const Network& map, Barrier run) {
    for (const Barrier& barrier : map.barriers) {
        run.id = barrier.id;
        if (barrier == run) return barrier.id;
    }
    return 0;
}

// Where a run stands already, it is selected instead.
void addBarriers(Editor& editor, const std::vector<Barrier>& runs) {
    uint32_t first = 0;
    edit(editor, [&](Network& map) {
        for (Barrier run : runs) {
            run.id = standing(map, run);
            if (run.id == 0) {
                run.id = map.nextId++;
                map.barriers.push_back(run);
            }
            if (first == 0) first = run.id;
        }
    });
    selectOnly(editor, {SelKind::Barrier, first, -1});
    cancelSpan(editor);
}

}  // namespace

void barrierToolInput(Editor& editor) {
    if (cancelSpanByKey(editor) || editor.mouseOverUi) return;
    const bool pending = editor.work->structure->pending;
    const Hit barrier = pickBarrier(editor, editor.mouseRay()), road = pickRoadAt(editor, editor.mousePos, 0);
    const bool onBarrier = barrier.kind != SelKind::None && barrier.dist <= road.dist + 0.5f && !pending;
    editor.hover = onBarrier ? barrier : road;
    if (editor.hover.kind != SelKind::Road) {
        if (!ImGui::IsMouseClicked(0)) return;
        if (onBarrier) noteClick(editor);
        selectOnly(editor, editor.hover.sel());
        return;
    }
    const RoadGeo* geo = editor.geoCache.road(road.id);
    if (!geo) return;
    const std::vector<Barrier> runs = runsAt(editor, road, *geo);
    preview(editor, runs, *geo);
    const bool starts = !editor.structureTools->barrierWholeRoad && !pending;
    if (!starts && (runs.empty() || !editor.work->preview->shown)) return;
    if (!takeClick(editor)) return;
    if (starts)
        startSpan(editor, road, "Now click where the barrier ends (Esc cancels)");
    else
        addBarriers(editor, runs);
}

const char* barrierHint(const Editor& editor) {
    return editor.work->structure->pending
               ? "BARRIERS  click where it ends | Esc: cancel"
               : "BARRIERS  click a road: place (type and place from the panel) | click a barrier: select, drag its ends";
}

std::vector<Barrier> planBarriers(const Editor& editor, uint32_t id, float a, float b, float t) {
    const Road* road = editor.network.road(id);
    if (!road) return {};
    float left, right;
    road->profile.carriageway(left, right);
    const bool onRight = t > (left + right) / 2;
    const StructureTools& tools = *editor.structureTools;
    const auto run = [&](BarrierLine line) {
        const bool leftSide = line == BarrierLine::LeftEdge || line == BarrierLine::LeftCurb;
        const float shift = line == BarrierLine::Median ? 0
                            : leftSide                  ? tools.barrierInset
                                                        : 0 - tools.barrierInset;  // never "-0.00 m"
        return Barrier{0, id, tools.barrierKind, std::min(a, b), std::max(a, b), line, shift};
    };
    switch (tools.barrierWhere) {
        case BarrierPlace::BothEdges:
            return {run(BarrierLine::LeftEdge), run(BarrierLine::RightEdge)};
        case BarrierPlace::LeftEdge:
            return {run(BarrierLine::LeftEdge)};
        case BarrierPlace::RightEdge:
            return {run(BarrierLine::RightEdge)};
        case BarrierPlace::Median:
            return {run(BarrierLine::Median)};
        case BarrierPlace::NearestCurb:
            return {run(onRight ? BarrierLine::RightCurb : BarrierLine::LeftCurb)};
        case BarrierPlace::NearestEdge:
            break;
    }
    return {run(onRight ? BarrierLine::RightEdge : BarrierLine::LeftEdge)};
}
