// The Lanes tool on the map: finds the lane under the pointer, keeps the selection of lanes, and hands the rest to its modes.

#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "editor/editor.h"
#include "editor/tools/lanes_modes.h"

namespace {

// Inside a junction's surface there are no lanes to click.
bool insideJunction(const Editor& editor, const Road& road, float s) {
    constexpr float kSlack = 0.25f;  // m
    const RoadGeo* geo = editor.geoCache.road(road.id);
    if (!geo) return false;
    const auto isJunction = [&](uint32_t id) {
        const Node* node = editor.network.node(id);
        return node && node->isIntersection(editor.network);
    };
    return (s < geo->trimStart - kSlack && isJunction(road.a)) ||
           (s > geo->curve.length - geo->trimEnd + kSlack && isJunction(road.b));
}

// Adds a lane to the selection or takes it out. A selection of several lanes has two and more.
void toggleLane(Editor& editor, const Sel& lane) {
    if (editor.sel.kind != SelKind::Lane) return selectOneLane(editor, lane);
    std::vector<Sel>& lanes = editor.selectedLanes;
    if (lanes.empty()) lanes.push_back(editor.sel);
    const auto found = std::find(lanes.begin(), lanes.end(), lane);
    if (found == lanes.end()) {
        lanes.push_back(lane);
        editor.sel = lane;
    } else {
        lanes.erase(found);
        editor.sel = lanes.empty() ? Sel{} : lanes.back();
    }
    if (lanes.size() < 2) lanes.clear();
}

}  // namespace

float snappedStation(const Editor& editor, float s) {
    return editor.snapStep > 0 ? editor.snapStep * std::round(s / editor.snapStep) : s;
}

void setLanesMode(Editor& editor, LanesMode mode) {
    if (mode == editor.lanesMode) return;
    editor.lanesMode = mode;
    editor.joinRoad = 0;
    editor.joinEndB = true;
    editor.planPreview = {};
    editor.widthEdit = {};
    editor.paintStroke = {};
    editor.areaDraft = {};
    editor.rampSpecChanged = true;
}

void selectOneLane(Editor& editor, const Sel& lane) {
    editor.sel = lane;
    editor.selectedLanes.clear();
}

void lanePickInput(Editor& editor, const Hit& lane, bool clicked) {
    editor.hover = lane;
    if (!clicked) return;
    const ImGuiIO& io = ImGui::GetIO();
    if (!io.KeyShift && !io.KeySuper && !io.KeyCtrl)
        selectOneLane(editor, lane.sel());
    else if (lane.kind == SelKind::Lane)
        toggleLane(editor, lane.sel());
}

Hit Editor::pickLane(const Ray& ray) const {
    Hit hit = pickRoad(ray, 0);
    const Road* road = hit.kind == SelKind::Road ? network.road(hit.id) : nullptr;
    if (!road || insideJunction(*this, *road, hit.s)) return {};
    for (int i = 0; i < laneCount(road->profile); ++i) {
        if (!(road->profile.edge(i, hit.s) <= hit.t && hit.t <= road->profile.edge(i + 1, hit.s))) continue;
        hit.kind = SelKind::Lane;
        hit.index = i;
        return hit;
    }
    return {};
}

Hit Editor::pickArea(const Ray& ray) const {
    constexpr float kNearer = 0.05f;  // m, than the road below
    Hit hit = pickRoad(ray, 0);
    if (hit.kind != SelKind::Road) return {};
    for (const Area& area : network.areas) {
        if (area.road != hit.id || !insideArea(area, hit.s, hit.t)) continue;
        hit.kind = SelKind::Area;
        hit.id = area.id;
        hit.dist -= kNearer;
        return hit;
    }
    return {};
}

int Editor::trafficLaneNear(uint32_t id, int lane, float s) const {
    constexpr float kNarrowest = 0.5f;  // m
    const Road* road = network.road(id);
    if (!road || lane < 0 || lane >= laneCount(road->profile)) return -1;
    const Profile& profile = road->profile;
    if (trafficLane(profile.lanes[lane])) return lane;
    int nearest = -1;
    for (int i = 0; i < laneCount(profile); ++i) {
        if (!trafficLane(profile.lanes[i]) || !(profile.laneWidthAt(i, s) > kNarrowest)) continue;
        if (nearest < 0 || std::abs(i - lane) < std::abs(nearest - lane)) nearest = i;
    }
    return nearest;
}

int Editor::edgeSide(uint32_t id, int lane, float s, float t) const {
    const Road* road = network.road(id);
    if (!road) return -1;
    return t > (road->profile.edge(lane, s) + road->profile.edge(lane + 1, s)) / 2 ? 1 : -1;
}

bool Editor::laneSelected(uint32_t road, int lane) const {
    const Sel wanted{SelKind::Lane, road, lane};
    return sel == wanted || std::find(selectedLanes.begin(), selectedLanes.end(), wanted) != selectedLanes.end();
}

void Editor::selectLane(uint32_t road, int lane) {
    endDraw();
    tool = Tool::Lanes;
    mode = EditorMode::Edit;
    lanesMode = LanesMode::Pick;
    sel = {SelKind::Lane, road, lane};
    selectedPoints.clear();
}

void Editor::lanesToolInput() {
    laneHover = {};
    areaDraft.hoverValid = false;
    const PlanPreview previous = std::exchange(planPreview, {});
    const Ray ray = mouseRay();
    if (lanesMode == LanesMode::Join) return roadJoinInput(*this, ray);
    if (lanesMode == LanesMode::Paint && paintStroke.active) return dragLaneLine(*this, ray);
    if (lanesMode == LanesMode::Width && widthEdit.dragging) return dragLaneWidth(*this, ray);
    if (mouseOverUi) return;

    laneHover = pickLane(ray);
    const bool clicked = ImGui::IsMouseClicked(0);
    switch (lanesMode) {
        case LanesMode::Pick:
            return lanePickInput(*this, laneHover, clicked);
        case LanesMode::Change:
            return laneChangeInput(*this, laneHover, clicked);
        case LanesMode::Ramps:
            return rampInput(*this, laneHover, clicked, previous);
        case LanesMode::Width:
            return laneWidthInput(*this, laneHover, clicked);
        case LanesMode::Paint:
            return laneLineInput(*this, laneHover, clicked);
        case LanesMode::Areas:
            return areaInput(*this, ray, clicked);
        case LanesMode::Join:
            return;
    }
}
