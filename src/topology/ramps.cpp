#include "topology/ramps.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/trigonometric.hpp>
#include <glm/vec2.hpp>

#include "model/country.h"
#include "model/network.h"
#include "topology/lane_operations.h"
#include "topology/notes.h"

namespace {

// The outermost lane of the same traffic that is there at the gore. Bicycle lanes beyond it leave with the ramp.
int outermostAlike(const Profile& profile, int lane, int side, const std::vector<float>& edges) {
    constexpr float kPresent = 0.9f;  // of its full width
    const int dir = profile.lanes[lane].dir;
    for (int next = lane + side; next >= 0 && next < laneCount(profile); next += side) {
        const Lane& candidate = profile.lanes[next];
        const float width = edges[next + 1] - edges[next];
        if (laneClosed(candidate, width)) continue;
        const bool alike = trafficLane(candidate) && candidate.dir == dir;
        if (!alike || !(width > kPresent * candidate.width)) break;
        lane = next;
    }
    return lane;
}

}  // namespace

bool placeRamp(const Profile& profile, int lane, float s, const RampSpec& spec, RampPlace& place, std::string* error,
               bool drivesLeft) {
    const int n = laneCount(profile);
    if (lane < 0 || lane >= n) return refuse(error, "No such lane.");
    if (!laneInfo(profile.lanes[lane].type).traffic || profile.lanes[lane].dir == 0)
        return refuse(error, "Pick a driving lane: ramps leave from and join the traffic.");
    const std::vector<float> edges = edgesAt(profile, s);

    const bool split = spec.kind == RampSpec::Kind::Split;
    place = {};
    place.dir = profile.lanes[lane].dir;
    place.side = laneOutside(profile.at(s), lane, drivesLeft);
    place.lanes = std::clamp(spec.lanes, 1, 3);
    place.lane = split ? lane : outermostAlike(profile, lane, place.side, edges);
    place.width = profile.lanes[place.lane].width;
    place.taper = standardTaper(place.width);

    // The ramp road's lanes lie side by side: its own, and the edge lanes that leave with it.
    float width = split ? place.width : place.lanes * place.width;
    for (int i = place.lane + place.side; i >= 0 && i < n; i += place.side) {
        if (laneClosed(profile.lanes[i], edges[i + 1] - edges[i])) continue;
        place.beyond.push_back(i);
        width += profile.lanes[i].width;
    }
    const bool fromRightEdge = (place.side > 0) != split;
    place.centre = edges[place.lane + (fromRightEdge ? 1 : 0)] + place.side * width / 2;
    return true;
}

std::vector<glm::vec3> rampPath(const CurveSample& road, float centre, int side, const RampSpec& spec) {
    constexpr float kShortest = 20, kTightest = 20, kStep = 20, kLastGap = 5;  // m
    // Further out, the way from the road's direction into the bend would be tighter than the bend.
    constexpr float kFirst = 10;  // m
    constexpr float kLevel = 30;  // m from a lane split, over which banked roads become level
    const float length = std::max(spec.length, kShortest), radius = std::max(spec.radius, kTightest);
    const float angle = glm::radians(std::clamp(spec.angle, 0.f, 120.f));
    const float arc = angle * radius;
    const bool entrance = spec.kind == RampSpec::Kind::Entrance;
    const float back = entrance ? -1.f : 1.f;
    const glm::vec3 ahead = glm::normalize(glm::vec3(road.dir.x, 0, road.dir.z)) * back;
    const glm::vec3 aside = glm::normalize(glm::vec3(road.side.x, 0, road.side.z)) * (side < 0 ? -1.f : 1.f);
    const glm::vec3 gore = road.pos + road.side * centre;
    const float grade = back * road.dir.y / glm::length(glm::vec2(road.dir.x, road.dir.z)), banked = road.side.y * centre;

    const auto pointAt = [&](float u) {
        const float turned = std::min(u, arc) / radius, straight = std::max(u - arc, 0.f);
        const float lateral = radius * (1 - std::cos(turned)) + straight * std::sin(angle);
        const float along = radius * std::sin(turned) + straight * std::cos(angle);
        // Beside the road it lies level with it.
        const float share = std::clamp(u / length, 0.f, 1.f);
        const float climbed = spec.rise * taperAt(TaperShape::Smooth, share) + grade * length * share * (1 - share) * (1 - share);
        const float sunk = banked * (1 - taperAt(TaperShape::Smooth, std::min(u / kLevel, 1.f)));
        return gore + ahead * along + aside * lateral + glm::vec3(0, climbed - sunk, 0);
    };
    std::vector<glm::vec3> path;
    if (kStep < length - kLastGap) path.push_back(pointAt(kFirst));
    for (int i = 1; i * kStep < length - kLastGap; ++i) path.push_back(pointAt(i * kStep));
    path.push_back(pointAt(length));
    if (entrance) std::reverse(path.begin(), path.end());
    return path;
}

bool rampPreview(const Network& map, uint32_t roadId, int lane, float s, const RampSpec& spec, std::vector<glm::vec3>& points,
                 std::string* error) {
    const Road* road = map.road(roadId);
    RampPlace place;
    const bool drivesLeft = countryProfile(map.country).drivesLeft;
    if (!road || !placeRamp(road->profile, lane, s, spec, place, error, drivesLeft)) return false;
    const Curve curve = map.roadCurve(*road);
    CurveSample at = curve.at(std::clamp(s, 0.f, curve.length));
    const glm::vec3 gore = at.pos + at.side * place.centre;
    const float dir = static_cast<float>(place.dir);
    at.dir *= dir;
    at.side *= dir;
    points = rampPath(at, place.centre * dir, place.dir * place.side, spec);
    points.insert(spec.kind == RampSpec::Kind::Entrance ? points.end() : points.begin(), gore);
    return true;
}
