#include "model/on_road.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "model/plane.h"

std::optional<PlaceOnRoad> placeOnRoad(const Curve& curve, const Profile& profile, const glm::vec3& place, float beside) {
    constexpr float kPastEnd = 0.5f;  // m that still count; in a bend, too, the nearest station is not quite abreast of the place
    float away = 0;
    const float s = curve.closest(place, &away);
    const CurveSample at = curve.at(s);
    const float lateral = glm::dot(inPlan(place - at.pos), inPlan(sideVector(at.dir, 0)));
    if (away - std::abs(lateral) > std::max(beside, kPastEnd)) return {};
    if (lateral <= profile.edge(0, s) - beside || lateral >= profile.edge(laneCount(profile), s) + beside) return {};
    return PlaceOnRoad{s, lateral};
}
