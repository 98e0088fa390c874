#include "model/on_road.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "model/plane.h"

std::optional<float> stationOn(const Curve& curve, const Profile& profile, const glm::vec3& place, float beside) {
    constexpr float kRounding = 0.1f;  // m; in a bend the nearest station is not quite abreast of the place
    float away = 0;
    const float s = curve.closest(place, &away);
    const CurveSample at = curve.at(s);
    const float lateral = glm::dot(inPlan(place - at.pos), inPlan(sideVector(at.dir, 0)));
    const bool pastEnd = away - std::abs(lateral) > std::max(beside, kRounding);
    if (pastEnd || lateral <= profile.edge(0, s) - beside || lateral >= profile.edge(laneCount(profile), s) + beside) return {};
    return s;
}
