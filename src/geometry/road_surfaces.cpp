#include "geometry/road_surfaces.h"

#include <cmath>
#include <glm/common.hpp>

namespace {

constexpr float kBeside = 30;        // m, more than half of any road
constexpr float kPastItsEnd = 0.5f;  // m

}  // namespace

bool surfaceAt(const Curve& curve, const Profile& profile, const glm::vec3& place, float& height) {
    float away = 0, lateral = 0;
    const float s = curve.closest(place, &away, &lateral);
    if (away > std::abs(lateral) + kPastItsEnd) return false;
    if (lateral < profile.edge(0, s) || lateral > profile.edge(laneCount(profile), s)) return false;
    height = curve.pointAt(s, lateral, 0).y;
    return true;
}

RoadSurfaces::RoadSurfaces(const Network& map, const Ids& roads) : map_(map), index_(map) {
    for (const uint32_t id : roads) {
        const Road* road = map.road(id);
        if (!road) continue;
        glm::vec3 low(INFINITY), high(-INFINITY);
        for (const glm::vec3& p : map.roadPoints(*road)) {
            low = glm::min(low, p);
            high = glm::max(high, p);
        }
        boxes_.set(id, low - kBeside, high + kBeside);
    }
}

Ids RoadSurfaces::near(const glm::vec3& place) const { return boxes_.touching(place, place); }

const Curve& RoadSurfaces::curve(uint32_t road) {
    const auto [curve, isNew] = curves_.try_emplace(road);
    if (isNew) {
        const Network::IndexScope scope(index_);  // another map's may have been made since
        curve->second = map_.roadCurve(*map_.road(road));
    }
    return curve->second;
}

bool RoadSurfaces::covers(uint32_t road, const glm::vec3& place, float& height) {
    return surfaceAt(curve(road), map_.road(road)->profile, place, height);
}
