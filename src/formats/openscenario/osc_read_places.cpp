#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/gtc/constants.hpp>

#include "formats/openscenario/osc_reader.h"
#include "scenario/scenario_points.h"

namespace osc {

namespace {

constexpr float kNearRoad = 40;  // m

// Spares a look along every road of a city for each point of a path.
bool farFrom(const RoadGeo& road, const glm::vec3& point) {
    const glm::vec3 beyond = glm::max(road.boundsMin - point, point - road.boundsMax);
    return std::max(beyond.x, beyond.z) > kNearRoad;
}

}  // namespace

std::optional<Reader::Spot> Reader::spotOf(const Node& position) {
    if (const Node world = position.child("WorldPosition")) {
        const glm::dvec3 point(number(world, "x", 0), number(world, "y", 0), number(world, "z", 0));
        return Spot{.point = onMap(point), .heading = float(number(world, "h", 0)), .onGround = !world.attribute("z")};
    }
    const Node lane = position.child("LanePosition"), place = lane ? lane : position.child("RoadPosition");
    const OdrRoad* road = place && roads_ ? roads_->road(text(place, "roadId")) : nullptr;
    if (!road) return {};
    const double s = std::clamp(number(place, "s", 0), 0.0, std::max(road->length, 0.0));
    std::optional<Spot> spot =
        lane ? laneSpot(*road, s, int(number(lane, "laneId", -1)), number(lane, "offset", 0))
             : Spot{.point = onMap(road->point(s, number(place, "t", 0), 0)), .heading = float(road->line(s).hdg)};
    if (!spot) return {};
    const Node orientation = place.child("Orientation");
    if (text(orientation, "type") == "relative") spot->turned = float(number(orientation, "h", 0));
    spot->heading += spot->turned;
    spot->road = road;
    spot->s = s;
    return spot;
}

std::optional<Reader::Spot> Reader::laneSpot(const OdrRoad& road, double s, int lane, double offset) const {
    const OdrLaneSection* section = road.section(s);
    if (!section || !section->lane(lane)) return {};
    const bool driven = lane == 0 || (lane < 0) != road.leftHand;  // the way the road counts
    return Spot{.point = onMap(road.point(s, road.laneMiddle(*section, lane, s) + offset, 0)),
                .heading = float(road.line(s).hdg + (driven ? 0 : glm::pi<double>()))};
}

std::optional<Reader::LaneSpot> Reader::laneOf(const Node& position, bool anyLane) {
    const std::optional<Spot> spot = spotOf(position);
    return spot ? laneAt(*spot, anyLane) : std::nullopt;
}

// Where roads overlap, the lane wins whose middle is near and that is driven the way the file's lane leads, else the way the spot
// heads.
std::optional<Reader::LaneSpot> Reader::laneAt(const Spot& spot, bool anyLane) const {
    constexpr float kNearLane = 6, kSameLevel = 4;      // m
    constexpr float kOffMiddle = 0.1f;                  // per m
    constexpr float kOtherWay = 1, kSameWay = 0.7071f;  // m; the cosine of 45 degrees
    const auto towards = [](float heading) { return glm::vec2(std::cos(heading), -std::sin(heading)); };
    const glm::vec2 ahead = towards(spot.heading), laneAhead = towards(spot.heading - spot.turned);
    std::optional<LaneSpot> best;
    float least = INFINITY;
    for (const Road& road : map.roads) {
        const RoadGeo* entry = geo.road(road.id);
        if (!entry || farFrom(*entry, spot.point)) continue;
        const Curve& curve = entry->curve;
        float away = 0, lateral = 0;
        const float s = curve.closest(spot.point, &away, &lateral);
        const CurveSample frame = curve.at(s);
        if (away > kNearRoad || (!spot.onGround && std::abs(spot.point.y - frame.pos.y) > kSameLevel)) continue;

        const glm::vec2 dir = glm::normalize(glm::vec2(frame.dir.x, frame.dir.z));
        const bool atEnd = s <= 0 || s >= curve.length;
        const float beyond =
            atEnd ? std::abs(glm::dot(dir, glm::vec2(spot.point.x - frame.pos.x, spot.point.z - frame.pos.z))) : 0;
        for (int i = 0; i < laneCount(road.profile); ++i) {
            const Lane& lane = road.profile.lanes[i];
            if (!anyLane && !trafficLane(lane) && lane.type != LaneType::Bike) continue;
            const float offset = lateral - laneCentre(road.profile, i, s);
            const float outside = std::max(std::abs(offset) - road.profile.laneWidthAt(i, s) / 2, 0.f) + beyond;
            const glm::vec2 way = lane.dir < 0 ? -dir : dir;
            const bool otherWay = lane.dir != 0 && glm::dot(laneAhead, way) < kSameWay;
            const float cost = outside + kOffMiddle * std::abs(offset) + (otherWay ? kOtherWay : 0);
            if (outside >= kNearLane || cost >= least) continue;
            least = cost;
            best = LaneSpot{{road.id, i, s, offset}, glm::dot(ahead, way) < 0};
        }
    }
    return best;
}

}  // namespace osc
