#include <algorithm>
#include <cmath>

#include "formats/openscenario/osc_writer.h"
#include "model/number_text.h"
#include "scenario/scenario_fields.h"
#include "scenario/scenario_points.h"

namespace osc {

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

std::optional<LanePlace> Writer::lanePlace(const ScenarioPoint& point, const std::string& fields) const {
    constexpr double kFromEnds = 0.5;  // m; simulators lose who starts at the very end of a road
    const auto found = roads.roadRefs.find(point.road);
    const int lane = std::max(point.lane, 0);
    if (found == roads.roadRefs.end() || lane >= int(found->second.laneIds.size())) return {};
    const OdrStats::RoadRef& road = found->second;

    const std::string sField = fields + "s";
    const double fromEnds = std::min(kFromEnds, road.length / 2);
    const double s = std::clamp(road.sOf(point.s), fromEnds, road.length - fromEnds);
    return LanePlace{.road = road.id,
                     .lane = road.laneIds[lane],
                     .offset = val(fields + "lateral", point.lateral, -1),
                     .s = paramOf(sField) ? val(sField, point.s, 1, -road.s0) : number(s)};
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
    if (lane.turned) xml.leaf("Orientation", "type", "relative", "h", "3.14159265", "p", 0, "r", 0);
}

float headingTo(const glm::vec3& from, const glm::vec3& to) { return std::atan2(-(to.z - from.z), to.x - from.x); }

std::optional<Writer::Crossing> Writer::crossing(const ScenarioActor& actor) const {
    constexpr float kBeyond = 1;  // m
    const Road* road = map.road(actor.road);
    const RoadGeo* roadGeo = geo.road(actor.road);
    if (!road || !roadGeo || actor.lane < 0 || actor.lane >= laneCount(road->profile)) return {};

    const Profile& profile = road->profile;
    const float s = std::clamp(actor.s, 0.f, roadGeo->curve.length);
    const CurveSample at = roadGeo->curve.at(s);
    const auto pointAt = [&](float t) { return at.pos + at.side * t + glm::vec3(0, profile.heightAt(s, t), 0); };
    const float here = laneCentre(profile, actor.lane, s) + actor.lateral;
    const float there = here > 0 ? profile.edge(0, s) - kBeyond : profile.edge(laneCount(profile), s) + kBeyond;
    return Crossing{pointAt(here), pointAt(there)};
}

}  // namespace osc
