#include "geometry/light_place.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>

#include "geometry/junction_mesh.h"

float lightLateral(const Profile& section, const glm::vec2& room, bool onRight) {
    constexpr float kFromEdge = 0.6f;  // m
    if (section.lanes.empty()) return 0;
    const Lane& outermost = onRight ? section.lanes.back() : section.lanes.front();
    const bool free = !laneInfo(outermost.type).traffic && outermost.width > kFromEdge;
    float left, right;
    kerbsOf(section, left, right);
    const float kerb = onRight ? right : left, whole = section.laneLeft(onRight ? int(section.lanes.size()) : 0);
    const float edge = glm::mix(kerb, whole, onRight ? room.y : room.x);
    const float narrowed = edge == whole ? kFromEdge : std::abs(edge - kerb) / 2;
    const float inwards = free ? std::min(kFromEdge, narrowed) : -kFromEdge;
    return onRight ? edge - inwards : edge + inwards;
}

LightPlace lightPlace(const Road& road, const RoadGeo& built, bool atStart, bool onRight) {
    const float length = built.curve.length, end = atStart ? built.trimStart : length - built.trimEnd;
    Profile section = road.profile.at(end);
    if (!atStart) section.mirror();
    glm::vec2 room(1);
    if (!built.sidewalks.empty()) room = atStart ? built.sidewalks.front().share : built.sidewalks.back().share;
    if (!atStart) std::swap(room.x, room.y);
    const float lateral = lightLateral(section, room, onRight);
    return {end + (atStart ? kLightBeforeEnd : -kLightBeforeEnd), atStart ? lateral : -lateral, section.heightAt(0, lateral)};
}
