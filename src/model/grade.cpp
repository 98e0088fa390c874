#include "model/grade.h"

#include <algorithm>
#include <cmath>

#include "model/curve.h"
#include "model/plane.h"

void evenGrade(std::vector<glm::vec3>& points) {
    std::vector<float> way(points.size(), 0);
    for (size_t i = 1; i < points.size(); ++i) way[i] = way[i - 1] + glm::distance(inPlan(points[i - 1]), inPlan(points[i]));
    if (points.empty() || way.back() <= 0.001f) return;
    const float first = points.front().y, last = points.back().y;
    for (size_t i = 0; i < points.size(); ++i) points[i].y = first + (last - first) * way[i] / way.back();
}

std::vector<glm::vec3> withRise(const std::vector<glm::vec3>& ctrl, const Curve& curve, float station, float lift) {
    constexpr float kRamp = 25;    // m of road for each metre up: 6 % where it is steepest
    constexpr float kNear = 0.1f;  // of a ramp; a point so near to where one is due does for it
    const float ramp = kRamp * lift;
    std::vector<float> stations = curve.stationsOf(ctrl);
    std::vector<glm::vec3> points = ctrl;
    for (const float due : {station - ramp, station, station + ramp}) {
        const auto near = [&](float s) { return std::abs(s - due) < kNear * ramp; };
        if (due <= 0 || due >= curve.length || near(0) || near(curve.length) || std::ranges::any_of(stations, near)) continue;
        const auto next = std::ranges::upper_bound(stations, due) - stations.begin();
        stations.insert(stations.begin() + next, due);
        points.insert(points.begin() + next, curve.at(due).pos);
    }
    for (size_t i = 0; i < points.size(); ++i) {
        const float t = std::max(0.f, 1 - std::abs(stations[i] - station) / ramp);
        points[i].y += lift * t * t * (3 - 2 * t);
    }
    return points;
}
