// Removing elements, and the small edits of how roads hang together. Where several callers share one, they push the undo step.

#include <algorithm>
#include <glm/geometric.hpp>
#include <unordered_set>
#include <utility>

#include "editor/delete.h"
#include "editor/editor.h"
#include "editor/routes.h"
#include "editor/tools/traffic_tool.h"
#include "editor/touch.h"
#include "model/plane.h"

namespace {

// Signs, piers, tunnels, barriers and areas stand on a road, which shows them.
template <class Element>
void removeFromRoad(Editor& editor, const std::vector<Element>& list, uint32_t id, void (Network::*remove)(uint32_t)) {
    const auto found = std::find_if(list.begin(), list.end(), [id](const Element& element) { return element.id == id; });
    if (found == list.end()) return;
    editor.touchRoad(found->road);
    (editor.network.*remove)(id);
}

void removeRoads(Editor& editor, const std::vector<uint32_t>& roads) {
    for (const uint32_t road : roads) editor.touchRoad(road);
    editor.network.removeRoads({roads.begin(), roads.end()}, true);
}

void removeNodes(Editor& editor, const std::unordered_set<uint32_t>& ids) {
    for (const Road& road : editor.network.roads)
        if (ids.contains(road.a) || ids.contains(road.b)) editor.touchRoad(road.id);
    editor.network.removeNodes(ids);
}

void removeCurvePoint(Editor& editor, uint32_t id, int index) {
    Road* road = editor.network.road(id);
    if (road && index >= 0 && index < int(road->ctrl.size())) road->ctrl.erase(road->ctrl.begin() + index);
    editor.touchRoad(id);
}

// A road keeps its last lane.
void removeLane(Editor& editor, uint32_t id, int index) {
    editor.network.editLanes(id, [index](Profile& lanes) {
        if (laneCount(lanes) > 1) lanes.removeLane(index);
    });
    editor.touchRoad(id);
}

void removeElement(Editor& editor, const Hit& hit) {
    Network& map = editor.network;
    switch (hit.kind) {
        case SelKind::None:
            return;
        case SelKind::Node:
            return removeNodes(editor, {hit.id});
        case SelKind::Road:
            return removeRoads(editor, {hit.id});
        case SelKind::CurvePoint:
            return removeCurvePoint(editor, hit.id, hit.index);
        case SelKind::Decal:
            editor.geoCache.decalsDirty = true;
            return map.removeDecal(hit.id);
        case SelKind::Prop:
            editor.geoCache.decalsDirty = true;  // counts as a new revision, which previews and comparisons follow
            return map.removeProp(hit.id);
        case SelKind::Sign:
            return removeFromRoad(editor, map.signs, hit.id, &Network::removeSign);
        case SelKind::Lane:
            return removeLane(editor, hit.id, hit.index);
        case SelKind::Pier:
            return removeFromRoad(editor, map.piers, hit.id, &Network::removePier);
        case SelKind::Tunnel:
            return removeFromRoad(editor, map.tunnels, hit.id, &Network::removeTunnel);
        case SelKind::Barrier:
            return removeFromRoad(editor, map.barriers, hit.id, &Network::removeBarrier);
        case SelKind::Area:
            return removeFromRoad(editor, map.areas, hit.id, &Network::removeArea);
    }
}

// A split whose roads are no longer all there becomes a plain node.
void updateSplits(Editor& editor) {
    for (const Node& node : editor.network.nodes)
        if (node.split) editor.touchNode(node.id);
    editor.network.validateSplits();
}

// From the far end of each road, so that no removal moves what is still to be removed.
void sortForRemoval(std::vector<Sel>& items) {
    const auto order = [](const Sel& item) { return std::pair(item.id, -item.index); };
    std::sort(items.begin(), items.end(), [&](const Sel& a, const Sel& b) { return order(a) < order(b); });
}

// The route whose waypoint is selected in the Traffic tool, or null.
std::vector<ScenarioPoint>* chosenWaypoints(Editor& editor) {
    std::vector<MapRoute>& routes = editor.network.routes;
    const int route = editor.work->routes->selectedRoute, point = editor.work->routes->selectedWaypoint;
    if (editor.tool != Tool::Traffic || !editor.trafficTool->routesMode || route < 0 || route >= int(routes.size()))
        return nullptr;
    return point >= 0 && point < int(routes[route].points.size()) ? &routes[route].points : nullptr;
}

}  // namespace

void deleteHit(Editor& editor, const Hit& hit) {
    if (hit.kind == SelKind::None) return;
    const uint32_t id = hit.id;
    editor.pushUndo();
    removeElement(editor, hit);
    updateSplits(editor);
    editor.validateSelection();
    if (editor.hover.id == id) editor.hover = {};
}

void deleteSelection(Editor& editor) {
    if (std::vector<ScenarioPoint>* waypoints = chosenWaypoints(editor)) {
        editor.pushUndo();
        waypoints->erase(waypoints->begin() + editor.work->routes->selectedWaypoint);
        editor.work->routes->selectedWaypoint = std::min(editor.work->routes->selectedWaypoint, int(waypoints->size()) - 1);
        return;
    }
    const bool severalRoads =
        editor.roadSelection.size() > 1 && editor.sel == Sel{SelKind::Road, editor.roadSelection.back(), -1};
    if (editor.selectedPoints.size() > 1) {
        editor.pushUndo();
        deletePoints(editor, editor.selectedPoints);
    } else if (severalRoads) {
        editor.pushUndo();
        removeRoads(editor, editor.roadSelection);
        updateSplits(editor);
        editor.validateSelection();
    } else if (editor.sel.kind == SelKind::Lane && editor.selectedLanes.size() > 1) {
        editor.pushUndo();
        std::vector<Sel> lanes = std::move(editor.selectedLanes);
        sortForRemoval(lanes);
        for (const Sel& lane : lanes) removeLane(editor, lane.id, lane.index);
        editor.selectedLanes.clear();
        editor.sel = {};
    } else {
        deleteHit(editor, {editor.sel.kind, editor.sel.id, editor.sel.index});
        editor.sel = {};
    }
}

void deletePoints(Editor& editor, std::vector<Sel> points) {
    sortForRemoval(points);
    std::unordered_set<uint32_t> nodes;
    for (const Sel& point : points) {
        if (point.kind == SelKind::Node) nodes.insert(point.id);
        if (point.kind == SelKind::CurvePoint) removeCurvePoint(editor, point.id, point.index);
    }
    removeNodes(editor, nodes);
    updateSplits(editor);
    editor.clearSelection();
    editor.validateSelection();
}

void reverseRoad(Editor& editor, uint32_t road) {
    editor.network.reverseRoad(road);
    editor.touchRoad(road);
}

// The first road keeps the node. The others end a little before it, on their way to their next point.
void detachNode(Editor& editor, uint32_t node) {
    constexpr float kBack = 0.3f, kFarthest = 4;  // of the way, and m
    const std::vector<uint32_t> roads = editor.network.roadsAt(node);
    if (roads.size() < 2) return;
    const glm::vec3 pos = editor.network.node(node)->pos;
    for (size_t i = 1; i < roads.size(); ++i) {
        const bool starts = editor.network.road(roads[i])->a == node;
        const std::vector<glm::vec3> points = editor.network.roadPoints(*editor.network.road(roads[i]));
        const glm::vec2 way = inPlan(starts ? points[1] : points[points.size() - 2]) - inPlan(pos);
        const float length = glm::length(way);
        const glm::vec2 back = length > 0.001f ? way / length * std::min(kBack * length, kFarthest) : glm::vec2(3, 0);
        const uint32_t end = editor.network.addNode(pos + glm::vec3(back.x, 0, back.y));
        Road& road = *editor.network.road(roads[i]);
        (starts ? road.a : road.b) = end;
        editor.touchRoad(road.id);
    }
    editor.touchNode(node);
    updateSplits(editor);
}

bool dissolveNode(Editor& editor, uint32_t node) {
    touchRoadsAt(editor, node);
    const uint32_t joined = editor.network.dissolveNode(node);
    if (joined) editor.touchRoad(joined);
    return joined != 0;
}

void setApproachFlags(Editor& editor, uint32_t node, int kind, bool on) {
    enum Kind { Crosswalks, StopLines, Arrows };
    const auto set = [&](Road& road, bool& crosswalk, bool& stopLine) {
        (kind == Crosswalks ? crosswalk : kind == StopLines ? stopLine : road.arrows) = on;
        editor.touchRoad(road.id);
    };
    for (Road& road : editor.network.roads) {
        if (road.a == node) set(road, road.crosswalkA, road.stopLineA);
        if (road.b == node) set(road, road.crosswalkB, road.stopLineB);
    }
}
