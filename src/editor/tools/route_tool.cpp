// Waypoints of the map's routes, set by clicks on lanes.

#include <imgui.h>

#include <glm/geometric.hpp>
#include <string>

#include "editor/editor.h"
#include "editor/route_points.h"
#include "ui/theme.h"

namespace {

constexpr float kMarkerReach = 14;  // px

int waypointUnderPointer(const Editor& editor) {
    if (!routeChosen(editor)) return -1;
    const std::vector<ScenarioPoint>& points = editor.network.routes[editor.selectedRoute].points;
    for (int i = 0; i < int(points.size()); ++i) {
        glm::vec2 px;
        glm::vec3 place;
        if (routePointPlace(editor, points[i], place) && editor.project(place, px) &&
            glm::distance(px, editor.mousePos) < kMarkerReach * ui::dpi())
            return i;
    }
    return -1;
}

int laneAt(const Profile& profile, float s, float t) {
    for (int i = 0; i < laneCount(profile); ++i)
        if (profile.edge(i, s) <= t && t <= profile.edge(i + 1, s) && profile.laneWidthAt(i, s) > 0.05f) return i;
    return -1;
}

void addWaypoint(Editor& editor, const ScenarioPoint& point) {
    editor.pushUndo();
    std::vector<MapRoute>& routes = editor.network.routes;
    if (!routeChosen(editor)) {
        routes.push_back({"Route " + std::to_string(routes.size() + 1), {}});
        editor.selectedRoute = int(routes.size()) - 1;
        editor.selectedWaypoint = -1;
    }
    std::vector<ScenarioPoint>& points = routes[editor.selectedRoute].points;
    if (editor.selectedWaypoint >= 0 && editor.selectedWaypoint < int(points.size()))
        points.insert(points.begin() + ++editor.selectedWaypoint, point);
    else
        points.push_back(point);
    editor.dirty = true;
}

}  // namespace

bool routeChosen(const Editor& editor) {
    return editor.selectedRoute >= 0 && editor.selectedRoute < int(editor.network.routes.size());
}

bool routePointPlace(const Editor& editor, const ScenarioPoint& point, glm::vec3& place) {
    constexpr float kMarkerLift = 1;  // m
    const Road* road = editor.network.road(point.road);
    const RoadGeo* geo = editor.geoCache.road(point.road);
    if (!road || !geo || point.lane >= laneCount(road->profile)) return false;
    const CurveSample sample = geo->curve.at(point.s);
    float t = point.lateral;
    if (point.lane >= 0) t += (road->profile.edge(point.lane, point.s) + road->profile.edge(point.lane + 1, point.s)) / 2;
    place = sample.pos + sample.side * t + glm::vec3(0, kMarkerLift, 0);
    return true;
}

bool drivenLane(const Editor& editor, const ScenarioPoint& point) {
    const Road* road = editor.network.road(point.road);
    return road && point.lane >= 0 && point.lane < laneCount(road->profile) && trafficLane(road->profile.lanes[point.lane]);
}

bool Editor::routesInput(const Ray& ray, bool clicked) {
    routeHover = false;
    routeHoverPoint = {};
    routeHoverWaypoint = -1;
    if (mouseOverUi) return false;

    routeHoverWaypoint = waypointUnderPointer(*this);
    if (routeHoverWaypoint >= 0) {
        routeHover = true;
        if (clicked) selectedWaypoint = selectedWaypoint == routeHoverWaypoint ? -1 : routeHoverWaypoint;
        return true;
    }
    const Hit hit = pickRoad(ray, 0);
    const Road* road = hit.kind == SelKind::Road ? network.road(hit.id) : nullptr;
    const int lane = road ? laneAt(road->profile, hit.s, hit.t) : -1;
    if (lane < 0) return false;
    const int driven = trafficLaneNear(hit.id, lane, hit.s);
    routeHover = true;
    routeHoverPoint = {hit.id, driven >= 0 ? driven : lane, hit.s, 0};
    if (!clicked) return true;
    if (drivenLane(*this, routeHoverPoint))
        addWaypoint(*this, routeHoverPoint);
    else
        toast("Waypoints go on lanes traffic drives in (driving or bus lanes with a direction)", 3);
    return true;
}
