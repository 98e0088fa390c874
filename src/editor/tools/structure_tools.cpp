// A click on a road puts piers under it, barriers along it or a tunnel over it.

#include <GLFW/glfw3.h>
#include <imgui.h>

#include <algorithm>
#include <cmath>

#include "editor/editor.h"
#include "editor/picking.h"
#include "editor/selection.h"
#include "editor/tools/structure_picking.h"
#include "editor/tools/structure_tools.h"
#include "editor/tools/tool_preview.h"
#include "geometry/barrier_mesh.h"

namespace {

constexpr float kShortestTunnel = 4, kShortestBarrier = 1;  // m

bool clicked() { return ImGui::IsMouseClicked(0); }

void startSpan(Editor& editor, const Hit& road, const char* message) {
    editor.work->structure->infraPending = true;
    editor.work->structure->infraPendingRoad = road.id;
    editor.work->structure->infraPendingS = road.s;
    editor.work->structure->infraPendingT = road.t;
    editor.toast(message, 3);
}

void fillWithPiers(Editor& editor, uint32_t road) {
    int made = 0;
    edit(editor, [&](Network& map) { made = map.fillPiers(road, editor.structureTools->pierSpacing); });
    editor.toast(made ? std::to_string(made) + " piers along the elevated parts of the road"
                      : "This road has no elevated parts to stand on piers",
                 3);
    selectOnly(editor, {SelKind::Road, road, -1});
}

void addPier(Editor& editor, const Hit& road) {
    edit(editor, [&](Network& map) {
        map.piers.push_back({map.nextId++, road.id, road.s, editor.structureTools->pierAtClick ? road.t : 0, 0});
    });
    selectOnly(editor, {SelKind::Pier, editor.network.piers.back().id, -1});
}

void pierInput(Editor& editor) {
    const Hit pier = pickPier(editor, editor.mouseRay()), road = pickRoad(editor, editor.mouseRay(), 0);
    editor.hover = pier.kind != SelKind::None && pier.dist <= road.dist + 1 ? pier : road;
    if (!clicked()) return;
    if (editor.hover.kind != SelKind::Road) {
        selectOnly(editor, editor.hover.sel());
        return;
    }
    if (editor.structureTools->pierFill)
        fillWithPiers(editor, road.id);
    else
        addPier(editor, road);
}

// The runs that a click would place; none while their far end is missing or too near.
std::vector<Barrier> runsAt(const Editor& editor, const Hit& road, const RoadGeo& geo) {
    if (editor.structureTools->barrierWholeRoad) return planBarriers(editor, road.id, 0, geo.curve.length, road.t);
    if (!editor.work->structure->infraPending || editor.work->structure->infraPendingRoad != road.id) return {};
    if (std::abs(road.s - editor.work->structure->infraPendingS) < kShortestBarrier) return {};
    return planBarriers(editor, road.id, editor.work->structure->infraPendingS, road.s, editor.work->structure->infraPendingT);
}

void preview(Editor& editor, const std::vector<Barrier>& runs, const RoadGeo& geo) {
    for (const Barrier& run : runs) {
        float from, to;
        if (editor.geoCache.barrierSpan(editor.network, run, from, to))
            buildBarrierMesh(editor.work->preview->toolPreview, geo.curve, editor.network.road(run.road)->profile, run, from, to);
    }
    editor.work->preview->toolPreviewShown = !editor.work->preview->toolPreview.surfIndices.empty();
}

void addBarriers(Editor& editor, const std::vector<Barrier>& runs) {
    const uint32_t first = editor.network.nextId;
    edit(editor, [&](Network& map) {
        for (Barrier run : runs) {
            run.id = map.nextId++;
            map.barriers.push_back(run);
        }
    });
    selectOnly(editor, {SelKind::Barrier, first, -1});
    cancelSpan(editor);
}

void barrierInput(Editor& editor) {
    const Hit barrier = pickBarrier(editor, editor.mouseRay()), road = pickRoad(editor, editor.mouseRay(), 0);
    const bool onBarrier =
        barrier.kind != SelKind::None && barrier.dist <= road.dist + 0.5f && !editor.work->structure->infraPending;
    editor.hover = onBarrier ? barrier : road;
    if (editor.hover.kind != SelKind::Road) {
        if (clicked()) selectOnly(editor, editor.hover.sel());
        return;
    }
    const RoadGeo* geo = editor.geoCache.road(road.id);
    if (!geo) return;
    const std::vector<Barrier> runs = runsAt(editor, road, *geo);
    preview(editor, runs, *geo);
    if (!clicked()) return;
    if (!editor.structureTools->barrierWholeRoad && !editor.work->structure->infraPending)
        startSpan(editor, road, "Now click where the barrier ends (Esc cancels)");
    else if (!runs.empty() && editor.work->preview->toolPreviewShown)
        addBarriers(editor, runs);
}

void endTunnel(Editor& editor, const Hit& road) {
    if (road.id != editor.work->structure->infraPendingRoad) return editor.toast("End the tunnel on the same road", 2);
    const auto [from, to] = std::minmax({road.s, editor.work->structure->infraPendingS});
    if (to - from < kShortestTunnel) return editor.toast("A tunnel is at least 4 m long", 2);
    const uint32_t tunnel = editor.network.nextId;
    edit(editor, [&, from = from, to = to](Network& map) {
        map.tunnels.push_back({map.nextId++, road.id, from, to, editor.structureTools->newTunnelDiameter, false});
        map.normalizeTunnels();  // the frame's own upkeep waits for the button
    });
    selectOnly(editor, {SelKind::Tunnel, tunnel, -1});
    cancelSpan(editor);
}

void tunnelInput(Editor& editor) {
    const Hit tunnel = pickTunnel(editor, editor.mouseRay()), road = pickRoad(editor, editor.mouseRay(), 0);
    const bool onTunnel = tunnel.kind != SelKind::None && tunnel.dist <= road.dist + 1 && !editor.work->structure->infraPending;
    editor.hover = onTunnel ? tunnel : road;
    if (!clicked()) return;
    if (editor.hover.kind != SelKind::Road)
        selectOnly(editor, editor.hover.sel());
    else if (editor.work->structure->infraPending)
        endTunnel(editor, road);
    else
        startSpan(editor, road, "Now click where the tunnel ends (Esc cancels)");
}

bool spanCancelled(Editor& editor) {
    if (!editor.work->structure->infraPending) return false;
    if (!ImGui::IsKeyPressed(GLFW_KEY_ESCAPE, false) && !editor.contextClick) return false;
    cancelSpan(editor);
    return true;
}

}  // namespace

void cancelSpan(Editor& editor) { *editor.work->structure = {}; }

void pierToolInput(Editor& editor) {
    if (!editor.mouseOverUi) pierInput(editor);
}

void barrierToolInput(Editor& editor) {
    if (!spanCancelled(editor) && !editor.mouseOverUi) barrierInput(editor);
}

void tunnelToolInput(Editor& editor) {
    if (!spanCancelled(editor) && !editor.mouseOverUi) tunnelInput(editor);
}

KeptKeys keptWhileSpanning(const Editor& editor) { return {.tools = editor.work->structure->infraPending}; }

const char* pierHint(const Editor& editor) {
    return editor.structureTools->pierFill ? "PIERS  click a road: fill its elevated parts | click a pier: select"
                                           : "PIERS  click a road: place a pier | click a pier: select";
}

const char* barrierHint(const Editor& editor) {
    return editor.work->structure->infraPending
               ? "BARRIERS  click where it ends | Esc: cancel"
               : "BARRIERS  click a road: place (type and place from the panel) | click a barrier: select, drag its ends";
}

const char* tunnelHint(const Editor& editor) {
    return editor.work->structure->infraPending
               ? "TUNNELS  click where it ends | Esc: cancel"
               : "TUNNELS  click the start on a road, then the end | select one to drag its ends";
}

std::vector<Barrier> planBarriers(const Editor& editor, uint32_t id, float a, float b, float t) {
    const Road* road = editor.network.road(id);
    if (!road) return {};
    float left, right;
    road->profile.carriageway(left, right);
    const bool onRight = t > (left + right) / 2;
    const auto run = [&](BarrierLine line) {
        const bool leftSide = line == BarrierLine::LeftEdge || line == BarrierLine::LeftCurb;
        const float shift = line == BarrierLine::Median ? 0
                            : leftSide                  ? editor.structureTools->barrierInset
                                                        : 0 - editor.structureTools->barrierInset;  // never "-0.00 m"
        return Barrier{0, id, editor.structureTools->barrierKind, std::min(a, b), std::max(a, b), line, shift};
    };
    switch (editor.structureTools->barrierWhere) {
        case 1:
            return {run(BarrierLine::LeftEdge), run(BarrierLine::RightEdge)};
        case 2:
            return {run(BarrierLine::LeftEdge)};
        case 3:
            return {run(BarrierLine::RightEdge)};
        case 4:
            return {run(BarrierLine::Median)};
        case 5:
            return {run(onRight ? BarrierLine::RightCurb : BarrierLine::LeftCurb)};
        default:
            return {run(onRight ? BarrierLine::RightEdge : BarrierLine::LeftEdge)};
    }
}

// The stretches of a road that no tunnel covers; the last metre inside a tunnel still counts as open.
std::vector<Curve> openParts(const Editor& editor, uint32_t id) {
    constexpr float kStep = 2, kMouth = 1;  // m
    const RoadGeo* geo = editor.geoCache.road(id);
    if (!geo) return {};
    std::vector<const Tunnel*> tunnels;
    for (const Tunnel& tunnel : editor.network.tunnels)
        if (tunnel.road == id) tunnels.push_back(&tunnel);
    const auto covered = [&](float s) {
        return std::any_of(tunnels.begin(), tunnels.end(), [&](const Tunnel* tunnel) {
            return s > std::min(tunnel->s0, tunnel->s1) + kMouth && s < std::max(tunnel->s0, tunnel->s1) - kMouth;
        });
    };

    std::vector<Curve> parts;
    Curve part;
    const auto finish = [&] {
        if (part.samples.size() > 1) {
            part.length = part.samples.back().s;
            parts.push_back(part);
        }
        part = {};
    };
    for (int i = 0; i * kStep <= geo->curve.length + 0.01f; ++i) {
        const float s = std::min(i * kStep, geo->curve.length);
        if (covered(s))
            finish();
        else
            part.samples.push_back(geo->curve.at(s));
    }
    finish();
    return parts;
}
