// The ways that the map's routes take, planned when something has changed.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <glm/geometric.hpp>

#include "editor/editor.h"
#include "editor/routes.h"

namespace {

constexpr float kLift = 0.12f;        // m over the lane
constexpr float kPointStep = 2;       // m
constexpr float kLongestChange = 30;  // m that a lane change takes on the new lane

// A line that knows its length.
struct Trace {
    std::vector<glm::vec3> points;
    float length = 0;

    void add(const glm::vec3& p) {
        if (!points.empty()) length += glm::distance(points.back(), p);
        points.push_back(p);
    }
};

std::string planKey(int revision, const std::vector<MapRoute>& routes) {
    std::string key = std::to_string(revision) + "#";
    char text[64];
    for (const MapRoute& route : routes) {
        for (const ScenarioPoint& point : route.points) {
            std::snprintf(text, sizeof text, "%u,%d,%.2f;", point.road, point.lane, point.s);
            key += text;
        }
        key += "|";
    }
    return key;
}

}  // namespace

const LaneRouter& laneRouter(Editor& editor) {
    if (editor.geoCache.dirty()) editor.refreshGeometry();
    Routes& routes = *editor.work->routes;
    if (!routes.router || routes.routerRevision != editor.revision) {
        routes.router = std::make_unique<LaneRouter>(editor.network, editor.geoCache);
        routes.routerRevision = editor.revision;
    }
    return *routes.router;
}

const RoutePlan& routePlan(Editor& editor, int route) {
    static const RoutePlan kNone;
    if (route < 0 || route >= int(editor.network.routes.size())) return kNone;
    const LaneRouter& way = laneRouter(editor);
    std::string key = planKey(editor.revision, editor.network.routes);
    Routes& routes = *editor.work->routes;
    if (key != routes.plansKey || routes.plans.size() != editor.network.routes.size()) {
        routes.plans.clear();
        for (const MapRoute& planned : editor.network.routes) routes.plans.push_back(way.plan(planned.points));
        routes.plansKey = std::move(key);
    }
    return routes.plans[route];
}

std::vector<glm::vec3> routeLine(Editor& editor, const RoutePlan& plan, int fromLeg, float maxLength, float fromS) {
    Trace trace;
    const LaneRouter& way = laneRouter(editor);
    for (int k = std::max(fromLeg, 0); k < int(plan.legs.size()) && trace.length < maxLength; ++k) {
        const RouteLeg& leg = plan.legs[k];
        const bool first = k == fromLeg;
        if (!first)
            for (const glm::vec3& p : leg.path) trace.add(p + glm::vec3(0, kLift, 0));
        float start = first && !std::isnan(fromS) ? fromS : leg.s0;
        if (leg.laneChange && !first) start += leg.way.dir * std::min(std::abs(leg.s1 - start) / 2, kLongestChange);
        for (const glm::vec3& p : way.lanePoints(leg.way, start, leg.s1, kPointStep, kLift)) {
            trace.add(p);
            if (trace.length >= maxLength) break;
        }
    }
    return trace.points;
}
