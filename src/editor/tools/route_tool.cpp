// Waypoints of the map's routes, set by clicks on lanes.

#include <imgui.h>

#include <glm/geometric.hpp>
#include <string>

#include "editor/editor.h"
#include "editor/picking.h"
#include "editor/routes.h"
#include "editor/scenario_lists.h"
#include "editor/tools/lanes_tool.h"
#include "editor/tools/route_tool.h"
#include "editor/tools/traffic_tool.h"
#include "ui/theme.h"

namespace {

constexpr float kMarkerReach = 14;  // px

int waypointUnderPointer(const Editor& editor) {
    if (!routeChosen(editor)) return -1;
    const std::vector<ScenarioPoint>& points = editor.network.routes[editor.work->routes->selected].points;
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

// After the selected waypoint, else at the end of the route; a first one starts a route.
void addWaypoint(Editor& editor, const ScenarioPoint& point) {
    if (!routeChosen(editor)) return addRoute(editor, {point});
    Routes& work = *editor.work->routes;
    const int after = work.selectedWaypoint;
    edit(editor, [&](Network& map) {
        std::vector<ScenarioPoint>& points = map.routes[work.selected].points;
        points.insert(after >= 0 && after < int(points.size()) ? points.begin() + after + 1 : points.end(), point);
    });
    if (after >= 0) work.selectedWaypoint = after + 1;
}

}  // namespace

bool routeChosen(const Editor& editor) {
    return editor.work->routes->selected >= 0 && editor.work->routes->selected < int(editor.network.routes.size());
}

bool routePointPlace(const Editor& editor, const ScenarioPoint& point, glm::vec3& place) {
    constexpr float kMarkerLift = 1;  // m
    const Road* road = editor.network.road(point.road);
    const RoadGeo* geo = editor.geoCache.road(point.road);
    if (!road || !geo || point.lane >= laneCount(road->profile)) return false;
    const CurveSample sample = geo->curve.at(point.s);
    float t = point.lateral;
    if (point.lane >= 0) t += road->profile.laneMiddle(point.lane, point.s);
    place = sample.pos + sample.side * t + glm::vec3(0, kMarkerLift, 0);
    return true;
}

bool drivenLane(const Editor& editor, const ScenarioPoint& point) {
    const Road* road = editor.network.road(point.road);
    return road && point.lane >= 0 && point.lane < laneCount(road->profile) && trafficLane(road->profile.lanes[point.lane]);
}

bool routesInput(Editor& editor, const Ray& ray, bool clicked) {
    Routes& routes = *editor.work->routes;
    routes.hover = false;
    routes.hoverPoint = {};
    routes.hoverWaypoint = -1;
    if (editor.mouseOverUi) return false;

    routes.hoverWaypoint = waypointUnderPointer(editor);
    if (routes.hoverWaypoint >= 0) {
        routes.hover = true;
        if (clicked) routes.selectedWaypoint = routes.selectedWaypoint == routes.hoverWaypoint ? -1 : routes.hoverWaypoint;
        return true;
    }
    const Hit hit = pickRoad(editor, ray, 0);
    const Road* road = hit.kind == SelKind::Road ? editor.network.road(hit.id) : nullptr;
    const int lane = road ? laneAt(road->profile, hit.s, hit.t) : -1;
    if (lane < 0) return false;
    const int driven = trafficLaneNear(editor, hit.id, lane, hit.s);
    routes.hover = true;
    routes.hoverPoint = {hit.id, driven >= 0 ? driven : lane, hit.s, 0};
    if (!clicked) return true;
    if (drivenLane(editor, routes.hoverPoint))
        addWaypoint(editor, routes.hoverPoint);
    else
        editor.toast("Waypoints go on lanes traffic drives in (driving or bus lanes with a direction)", 3);
    return true;
}
