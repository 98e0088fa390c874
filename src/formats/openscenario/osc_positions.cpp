#include <algorithm>
#include <cmath>

#include "formats/openscenario/osc_axles.h"
#include "formats/openscenario/osc_writer.h"
#include "model/number_text.h"
#include "model/plane.h"
#include "scenario/scenario_fields.h"
#include "scenario/scenario_points.h"
#include "scenario/variants.h"

namespace osc {

namespace {

std::pair<float, float> valuesOf(const ScenarioParam& param) {
    if (param.dist == ScenarioParam::Dist::Fixed) return {param.value, param.value};
    const auto [a, b] = searchRange(param);
    return {std::min({a, b, param.value}), std::max({a, b, param.value})};
}

// Expressions know no hills: over a stretch of a road's stations, `s` is station * scale + add.
struct Slope {
    double scale, add;
};

Slope slopeOver(const OdrStats::RoadRef& road, double a, double b) {
    constexpr double kShortest = 1, kExact = 0.01;  // m
    const double more = std::max(kShortest - std::abs(b - a), 0.0) / 2;
    const double from = std::clamp(std::min(a, b) - more, road.s0, road.s1 - kExact);
    const double to = std::clamp(std::max(a, b) + more, from + kExact, road.s1);
    const double scale = (road.sOf(to) - road.sOf(from)) / (to - from);
    const bool level = std::abs(scale - 1) * (to - from) < kExact;
    const double add = road.sOf(from) - from * (level ? 1 : scale);
    return {level ? 1 : scale, std::round(add * 1000) / 1000};
}

double withinRoad(const OdrStats::RoadRef& road, double s) {
    constexpr double kFromEnds = 0.5;  // m; simulators lose whoever starts at the very end of a road
    const double fromEnds = std::min(kFromEnds, road.length / 2);
    return std::clamp(s, fromEnds, road.length - fromEnds);
}

}  // namespace

std::string number(double value) {
    constexpr double kNothing = 1e-9;
    if (std::abs(value) < kNothing) return "0";
    std::string text;
    appendGeneral(text, value, 6);
    return text;
}

const ScenarioParam* Writer::paramOf(const std::string& field) const {
    const int param = bindingOf(scenario, field);
    return param >= 0 && param < int(scenario.params.size()) ? &scenario.params[param] : nullptr;
}

std::string Writer::val(const std::string& field, double value, double scale, double add) const {
    constexpr double kNothing = 1e-9;
    const ScenarioParam* param = paramOf(field);
    if (!param) return number(value * scale + add);
    const std::string reference = "$" + param->name;
    std::string sum = reference;
    if (std::abs(scale - 1) >= kNothing) sum += " * " + number(scale);
    if (std::abs(add) >= kNothing) sum += (add < 0 ? " - " : " + ") + number(std::abs(add));
    return sum == reference ? reference : "${" + sum + "}";
}

std::optional<LanePlace> Writer::lanePlace(const ScenarioPoint& point, const ScenarioActor* who,
                                           const std::string& fields) const {
    const auto found = roads.roadRefs.find(point.road);
    const int lane = std::max(point.lane, 0);
    if (found == roads.roadRefs.end() || lane >= int(found->second.laneIds.size())) return {};
    const OdrStats::RoadRef& road = found->second;

    LanePlace place{.road = road.id, .lane = road.laneIds[lane], .offset = val(fields + "lateral", point.lateral, -1), .s = {}};
    if (const ScenarioParam* param = paramOf(fields + "s")) {
        const auto [from, to] = valuesOf(*param);
        const Slope slope = slopeOver(road, from, to);
        place.s = val(fields + "s", point.s, slope.scale, slope.add - (who ? axleToMiddle(map, *who, point) : 0));
    } else {
        place.s = number(withinRoad(road, stationOf(point, who)));
    }
    return place;
}

// On the exported road, or so many metres before its beginning or behind its end.
double Writer::stationOf(const ScenarioPoint& point, const ScenarioActor* who) const {
    const OdrStats::RoadRef& road = roads.roadRefs.at(point.road);
    const double station = std::clamp(point.s, 0.f, geo.road(point.road)->curve.length);
    const double beyond = station - std::clamp(station, road.s0, road.s1);
    return road.sOf(station) + beyond - (who ? axleToMiddle(map, *who, point) : 0);
}

std::optional<Place> Writer::placeOf(const ScenarioPoint& point, const ScenarioActor& who, const std::string& fields) const {
    constexpr double kFarOff = 2;  // m
    const std::optional<LanePlace> lane = lanePlace(point, &who, fields);
    if (!lane) return {};
    const double s = stationOf(point, &who), moved = std::abs(withinRoad(roads.roadRefs.at(point.road), s) - s);
    glm::vec3 at, ahead;
    if (moved < kFarOff || paramOf(fields + "s") || !pointPosition(map, geo, point, at, &ahead)) return *lane;
    if (who.reverse) ahead = -ahead;
    return WorldPlace{at - ahead * axleToMiddle(catalogEntry(who)), headingFromEast(ahead)};
}

// A parameter may set how far ahead of the ego an actor stands.
std::string Writer::besideEgo(int i, const ScenarioParam& ahead) const {
    const ScenarioActor &actor = scenario.actors[i], &from = scenario.actors[ego()];
    const OdrStats::RoadRef& road = roads.roadRefs.at(actor.road);
    const double side = actor.s < from.s ? -1 : 1;
    const auto [least, most] = valuesOf(ahead);
    const Slope slope = slopeOver(road, from.s + side * least, from.s + side * most);
    const double back = axleToMiddle(map, actor, {actor.road, actor.lane, actor.s, 0});
    const std::string scale = slope.scale == 1 ? "" : " * " + number(slope.scale);
    return "${" + number(slope.scale * from.s + slope.add - back) + (side < 0 ? " - $" : " + $") + ahead.name + scale + "}";
}

void writePlace(Xml& xml, const Place& place, const char* element) {
    const Nested position(xml, element);
    if (const WorldPlace* world = std::get_if<WorldPlace>(&place)) {
        const glm::vec3& p = world->point;
        xml.leaf("WorldPosition", "x", p.x, "y", -p.z, "z", p.y, "h", number(world->heading), "p", 0, "r", 0);
        return;
    }
    const LanePlace& lane = std::get<LanePlace>(place);
    const Nested at(xml, "LanePosition", "roadId", lane.road, "laneId", lane.lane, "offset", lane.offset, "s", lane.s);
    if (!lane.turned.empty()) xml.leaf("Orientation", "type", "relative", "h", lane.turned, "p", 0, "r", 0);
}

float headingTo(const glm::vec3& from, const glm::vec3& to) { return headingFromEast(to - from); }

std::optional<Writer::Crossing> Writer::crossing(const ScenarioActor& actor) const {
    const Road* road = map.road(actor.road);
    const RoadGeo* roadGeo = geo.road(actor.road);
    if (!road || !roadGeo || actor.lane < 0 || actor.lane >= laneCount(road->profile)) return {};

    const Profile& profile = road->profile;
    const float s = std::clamp(actor.s, 0.f, roadGeo->curve.length);
    const CurveSample at = roadGeo->curve.at(s);
    const auto pointAt = [&](float t) { return at.pos + at.side * t + glm::vec3(0, profile.heightAt(s, t), 0); };
    const float here = profile.laneMiddle(actor.lane, s) + actor.lateral;
    const float there = acrossRoad(profile, s, here);
    return Crossing{pointAt(here), pointAt(there), there - profile.laneMiddle(actor.lane, s)};
}

}  // namespace osc
