// The general pointer: picks elements and points, alone, by a box or along the roads, and starts their drags. And the tool
// that deletes with one click.

#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <set>
#include <tuple>

#include "editor/editor.h"
#include "ui/theme.h"

namespace {

constexpr float kLeastBox = 4;                         // px; a smaller box is a click
constexpr float kMoveHandle = 14, kHeightHandle = 12;  // px around them

bool commandHeld() { return ImGui::GetIO().KeyCtrl || ImGui::GetIO().KeySuper; }
bool isPoint(const Sel& sel) { return sel.kind == SelKind::Node || sel.kind == SelKind::CurvePoint; }

void clearPoints(Editor& editor) {
    editor.selectedPoints.clear();
    editor.pointRoads.clear();
}

std::vector<glm::vec3> positionsOf(const Editor& editor, const std::vector<Sel>& points) {
    std::vector<glm::vec3> positions;
    for (const Sel& point : points) positions.push_back(editor.pointPos(point));
    return positions;
}

// --- Box ---

// Adds every point of the roads that shows inside the box.
void addPointsInBox(Editor& editor, const glm::vec2& low, const glm::vec2& high) {
    const auto order = [](const Sel& a, const Sel& b) {
        return std::tie(a.kind, a.id, a.index) < std::tie(b.kind, b.id, b.index);
    };
    std::set<Sel, decltype(order)> known(editor.selectedPoints.begin(), editor.selectedPoints.end(), order);
    const auto offer = [&](const Sel& point, const glm::vec3& pos) {
        glm::vec2 px;
        if (!editor.project(pos, px) || px != glm::clamp(px, low, high)) return;
        if (known.insert(point).second) editor.selectedPoints.push_back(point);
    };
    for (const Node& node : editor.network.nodes) offer({SelKind::Node, node.id, -1}, node.pos);
    for (const Road& road : editor.network.roads)
        for (size_t i = 0; i < road.ctrl.size(); ++i) offer({SelKind::CurvePoint, road.id, int(i)}, road.ctrl[i]);
}

void finishBox(Editor& editor) {
    editor.boxSelecting = false;
    const glm::vec2 from = editor.boxStart, to = editor.mousePos;
    const bool isBox = glm::distance(from, to) >= kLeastBox * ui::dpi();
    if (!editor.boxAdditive) editor.clearSelection();
    if (!isBox) return;
    addPointsInBox(editor, glm::min(from, to), glm::max(from, to));
    const std::vector<Sel>& points = editor.selectedPoints;
    editor.sel = editor.pointAnchor = points.empty() ? Sel{} : points.back();
    if (!points.empty()) editor.toast(std::to_string(points.size()) + " point(s) selected", 2);
}

// --- Starting a drag ---

Editor::Drag& startDrag(Editor& editor, const Sel& target, const glm::vec3& grab, float height) {
    editor.drag = {};
    editor.drag.active = true;
    editor.drag.target = target;
    editor.drag.pressPos = editor.mousePos;
    editor.drag.grab = grab;
    editor.drag.grabHeight = height;
    return editor.drag;
}

bool inGroup(const Editor& editor, const Sel& point) { return editor.selectedPoints.size() > 1 && editor.pointSelected(point); }

// The point alone, or with all that are selected with it.
void startPointDrag(Editor& editor, const Sel& point, const glm::vec3& grab, bool raise) {
    Editor::Drag& drag = startDrag(editor, point, grab, editor.pointPos(point).y);
    if (inGroup(editor, point)) {
        drag.mode = raise ? Editor::Drag::RaisePoints : Editor::Drag::MovePoints;
        drag.points = editor.selectedPoints;
        drag.startPos = positionsOf(editor, drag.points);
    } else {
        drag.mode = raise ? Editor::Drag::Raise : Editor::Drag::Move;
        drag.startPos = {editor.pointPos(point)};
    }
}

void startRoadDrag(Editor& editor, const Hit& hit) {
    const Road* road = editor.network.road(hit.id);
    if (!road) return;
    const RoadGeo* geo = editor.geoCache.road(hit.id);
    Editor::Drag& drag = startDrag(editor, hit.sel(), hit.point, geo ? geo->curve.at(hit.s).pos.y : hit.point.y);
    drag.startPos = editor.network.roadPoints(*road);
    drag.grabS = hit.s;
    const ImGuiIO& io = ImGui::GetIO();
    drag.mode = io.KeyAlt ? Editor::Drag::RaiseRoad : io.KeyShift ? Editor::Drag::MoveRoad : Editor::Drag::Bend;
}

void pressElement(Editor& editor, const Hit& hit) {
    const bool raise = ImGui::GetIO().KeyAlt;
    editor.roadSelection.clear();
    editor.sel = hit.sel();
    if (isPoint(editor.sel)) return startPointDrag(editor, editor.sel, hit.point, raise);
    if (hit.kind == SelKind::Road) return startRoadDrag(editor, hit);
    const Prop* prop = hit.kind == SelKind::Prop ? editor.network.prop(hit.id) : nullptr;
    Editor::Drag& drag = startDrag(editor, editor.sel, hit.point, prop ? prop->pos.y : hit.point.y);
    if (!prop) return;
    drag.startPos = {prop->pos};
    if (raise) drag.mode = Editor::Drag::Raise;
}

// --- The handles of the selected point ---

enum GizmoPart { kNoPart, kMovePart, kHeightPart };

int gizmoPartAt(const Editor& editor, const glm::vec2& px) {
    glm::vec2 point, handle;
    if (!editor.pointGizmo(point, handle)) return kNoPart;
    if (glm::distance(px, point) <= kMoveHandle * ui::dpi()) return kMovePart;
    return glm::distance(px, handle) <= kHeightHandle * ui::dpi() ? kHeightPart : kNoPart;
}

// --- Clicks ---

void addCurvePoint(Editor& editor, const Hit& hit) {
    editor.pushUndo();
    const int index = editor.network.insertCtrl(hit.id, hit.s);
    editor.touchRoad(hit.id);
    editor.sel = editor.pointAnchor = {SelKind::CurvePoint, hit.id, index};
    editor.selectedPoints = {editor.sel};
}

// Everything along the roads from the point clicked last.
void selectRange(Editor& editor, const Sel& point) {
    std::vector<uint32_t> roads;
    const std::vector<Sel> path = editor.pointPath(editor.pointAnchor, point, &roads);
    if (path.empty()) return editor.toast("No road connection between those points", 3);
    if (!commandHeld() && !editor.pointSelected(editor.pointAnchor)) editor.selectedPoints.clear();
    for (const Sel& step : path)
        if (!editor.pointSelected(step)) editor.selectedPoints.push_back(step);
    editor.pointRoads.insert(editor.pointRoads.end(), roads.begin(), roads.end());
    editor.sel = point;
    editor.toast(std::to_string(path.size()) + " points in range (" + std::to_string(roads.size()) + " road segments)", 3);
}

void clickPoint(Editor& editor, const Hit& hit) {
    const Sel point = hit.sel();
    if (ImGui::GetIO().KeyShift && editor.pointAnchor != point && editor.pointValid(editor.pointAnchor))
        return selectRange(editor, point);
    editor.pointAnchor = point;
    if (commandHeld()) {
        editor.togglePoint(point);
        const std::vector<Sel>& points = editor.selectedPoints;
        editor.sel = editor.pointSelected(point) ? point : points.empty() ? Sel{} : points.back();
        return;
    }
    if (!editor.pointSelected(point)) {
        editor.selectedPoints = {point};
        editor.pointRoads.clear();
    }
    pressElement(editor, hit);
}

// For editing several roads at once. The road selected before makes a pair with the first one added.
void toggleRoad(Editor& editor, uint32_t road) {
    std::vector<uint32_t>& roads = editor.roadSelection;
    const bool onRoad = editor.sel.kind == SelKind::Road || editor.sel.kind == SelKind::CurvePoint;
    if (roads.empty() && onRoad && editor.network.road(editor.sel.id)) roads.push_back(editor.sel.id);
    if (!std::erase(roads, road)) roads.push_back(road);
    editor.sel = roads.empty() ? Sel{} : Sel{SelKind::Road, roads.back(), -1};
}

void click(Editor& editor, const Hit& hit) {
    if (hit.kind == SelKind::None) {
        editor.boxSelecting = true;
        editor.boxAdditive = commandHeld() || ImGui::GetIO().KeyShift;
        editor.boxStart = editor.mousePos;
        return;
    }
    if (isPoint(hit.sel())) return clickPoint(editor, hit);
    clearPoints(editor);
    if (hit.kind == SelKind::Road && commandHeld()) return toggleRoad(editor, hit.id);
    pressElement(editor, hit);
}

// Returns whether the double click meant something.
bool doubleClick(Editor& editor, const Hit& hit) {
    const Node* node = hit.kind == SelKind::Node ? editor.network.node(hit.id) : nullptr;
    if (node && node->isIntersection(editor.network)) {
        editor.openJunctionEditor(hit.id);
        return true;
    }
    if (hit.kind != SelKind::Road) return false;
    addCurvePoint(editor, hit);
    return true;
}

void openContextMenu(Editor& editor, const Hit& hit) {
    const Sel sel = hit.sel();
    if (!editor.pointSelected(sel)) {
        clearPoints(editor);
        if (isPoint(sel)) editor.selectedPoints = {sel};
    }
    editor.sel = sel;
    editor.contextHit = hit;
    editor.contextPending = true;
}

}  // namespace

void Editor::selectToolInput() {
    if (drag.active) {
        updateDrag();
        hover = {drag.target.kind, drag.target.id, drag.target.index};
        return;
    }
    if (boxSelecting) {
        if (!ImGui::IsMouseDown(0)) finishBox(*this);
        return;
    }
    if (mouseOverUi) return;
    gizmoHover = gizmoPartAt(*this, mousePos);
    if (gizmoHover != kNoPart) {
        hover = {sel.kind, sel.id, sel.index, pointPos(sel)};
        ImGui::SetTooltip("%s", gizmoHover == kMovePart ? "Drag to move" : "Drag up or down to raise or lower");
    } else if (camDrag < 0 || !camDragMoved) {
        hover = pickAny(mousePos);
    }
    if (gizmoHover == kHeightPart && ImGui::IsMouseClicked(0)) return startPointDrag(*this, sel, hover.point, true);
    if (ImGui::IsMouseDoubleClicked(0) && doubleClick(*this, hover)) return;
    if (ImGui::IsMouseClicked(0)) click(*this, hover);
    if (contextClick && hover.kind != SelKind::None) openContextMenu(*this, hover);
}

void Editor::deleteToolInput() {
    if (mouseOverUi) return;
    hover = pickAny(mousePos);
    if (!ImGui::IsMouseClicked(0) || hover.kind == SelKind::None) return;
    deleteHit(hover);
    hover = {};
}
