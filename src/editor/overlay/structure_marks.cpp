// Piers, barriers and tunnels under the pointer or selected, and those being placed.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <glm/geometric.hpp>

#include "editor/overlay/map_overlay.h"
#include "editor/overlay/map_pen.h"
#include "editor/overlay/point_marks.h"
#include "editor/tools/end_handles.h"
#include "editor/tools/structure_picking.h"
#include "editor/tools/structure_tools.h"
#include "ui/theme.h"

namespace {

constexpr float kLift = 0.3f;  // m above the road's line

// Calls `draw(id, colour)` for the hovered and the selected element of a kind.
template <class Draw>
void eachMarked(const Editor& editor, SelKind kind, ImU32 selectedColour, const Draw& draw) {
    for (const Sel& element : {editor.hover.sel(), editor.sel}) {
        if (element.kind != kind || !element.id) continue;
        const bool selected = editor.sel.kind == kind && editor.sel.id == element.id;
        draw(element.id, selected ? selectedColour : hoverColour(editor));
    }
}

void outlinePier(const MapPen& pen, const Pier& pier, ImU32 colour) {
    constexpr float kNarrowest = 0.7f;  // m to either side
    glm::vec3 top, foot, dir, side;
    float halfWidth;
    if (!pierFrame(pen.editor, pier, top, foot, dir, side, halfWidth)) return;
    const glm::vec3 out = glm::normalize(glm::vec3(side.x, 0, side.z)) * std::max(kNarrowest, halfWidth);
    std::vector<ImVec2> corners;
    for (const glm::vec3& corner : {top - out, top + out, foot + out, foot - out}) {
        glm::vec2 px;
        if (!pen.editor.project(corner, px)) return;
        corners.emplace_back(px.x, px.y);
    }
    pen.list->AddPolyline(corners.data(), int(corners.size()), colour, ImDrawFlags_Closed, 2 * ui::dpi());
}

void outlineBarrier(const MapPen& pen, const Barrier& barrier, ImU32 colour) {
    const Road* road = pen.editor.network.road(barrier.road);
    if (!road) return;
    pen.traceRoadLine(barrier.road, {std::min(barrier.s0, barrier.s1), std::max(barrier.s0, barrier.s1)},
                      [&](float s) { return barrierLateral(barrier, road->profile, s); }, {colour, 3});
}

void outlineTunnel(const MapPen& pen, uint32_t tunnel, ImU32 colour) {
    for (const TunnelShape& tube : pen.editor.geoCache.tunnels) {
        if (tube.tunnel != tunnel) continue;
        std::vector<glm::vec3> crown = tube.axis;
        for (glm::vec3& p : crown) p.y += tube.radius;
        pen.polyline(crown, {colour, 3});
    }
}

void outlines(const MapPen& pen) {
    const Network& map = pen.editor.network;
    eachMarked(pen.editor, SelKind::Pier, kDarkMark, [&](uint32_t id, ImU32 colour) {
        for (const Pier& pier : map.piers)
            if (pier.id == id) outlinePier(pen, pier, colour);
    });
    eachMarked(pen.editor, SelKind::Barrier, kSelectedMark, [&](uint32_t id, ImU32 colour) {
        if (const Barrier* barrier = map.barrier(id)) outlineBarrier(pen, *barrier, colour);
    });
    eachMarked(pen.editor, SelKind::Tunnel, kDarkMark, [&](uint32_t id, ImU32 colour) { outlineTunnel(pen, id, colour); });
}

// The tunnel that a second click would make.
void tunnelSpan(const MapPen& pen, const StructureWork& structure, const RoadGeo& geo) {
    const Editor& editor = pen.editor;
    const auto [low, high] = std::minmax(editor.hover.s, structure.pendingS);
    const ImU32 colour = high - low >= kShortestTunnel ? kGoMark : kStopMark;
    pen.traceRoadLine(structure.pendingRoad, {low, high}, [](float) { return 0.f; }, {colour, 5});
    char text[32];
    std::snprintf(text, sizeof text, "tunnel %.0f m", high - low);
    pen.labelBeside(geo.curve.at(editor.hover.s).pos, ImVec2(14, -20), kGoMark, text);
}

void pendingClick(const MapPen& pen) {
    const Editor& editor = pen.editor;
    const StructureWork& structure = *editor.work->structure;
    const RoadGeo* geo = structure.pending ? editor.geoCache.road(structure.pendingRoad) : nullptr;
    if (!geo) return;
    const CurveSample at = geo->curve.at(structure.pendingS);
    pen.dot(at.pos + at.side * structure.pendingT + kUp * kLift, 6, kGoMark);
    const bool onRoad = editor.hover.kind == SelKind::Road && editor.hover.id == structure.pendingRoad;
    if (editor.tool == Tool::Tunnels && onRoad) tunnelSpan(pen, structure, *geo);
}

void endHandles(const MapPen& pen) {
    const Editor& editor = pen.editor;
    const Sel& sel = editor.sel;
    for (const int end : {0, 1}) {
        glm::vec3 place;
        if (!endHandle(editor, sel.kind, sel.id, end, place)) continue;
        const EndHandleRef& hovered = editor.work->endHandles->hover;
        pen.handle(place, hovered.kind == sel.kind && hovered.id == sel.id && hovered.end == end, 7);
    }
}

}  // namespace

void drawStructureMarks(const MapPen& pen) {
    outlines(pen);
    const Tool tool = pen.editor.tool;
    const bool structures = tool == Tool::Piers || tool == Tool::Barriers || tool == Tool::Tunnels || tool == Tool::Traffic;
    if (structures) pendingClick(pen);
    if (structures || tool == Tool::Select) endHandles(pen);
}
