#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <glm/trigonometric.hpp>

#include "formats/openscenario/osc_names.h"
#include "formats/openscenario/osc_writer.h"
#include "geometry/sun.h"
#include "model/country.h"

namespace osc {

namespace {

template <size_t N>
std::string_view nameIn(const std::string_view (&names)[N], int i) {
    return names[std::clamp(i, 0, int(N) - 1)];
}

// Scenarios keep the day as it was typed, also the 31st of February.
std::array<int, 3> dayOfCalendar(std::array<int, 3> date) {
    auto& [year, month, day] = date;
    month = std::clamp(month, 1, 12);
    const auto last = std::chrono::year(year) / month / std::chrono::last;
    day = std::clamp(day, 1, int(unsigned(last.day())));
    return date;
}

std::string dateTime(const ScenarioEnvironment& environment) {
    constexpr int kLastMinute = 24 * 3600 - 60;  // s; the day ends there
    int second = int(std::lround(std::clamp(environment.hour, 0.f, 24.f) * 3600));
    if (second >= 24 * 3600) second = kLastMinute;
    char text[80];
    std::snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d:%02d", environment.date[0], environment.date[1],
                  environment.date[2], second / 3600, second / 60 % 60, second % 60);
    return text;
}

void writeExternalController(Xml& xml) {
    Nested action(xml, "PrivateAction");
    action.in("ControllerAction")
        .in("AssignControllerAction", "activateLateral", "true", "activateLongitudinal", "true")
        .in("Controller", "name", kDrivenOutside);
    xml.leaf("ParameterDeclarations");
    const Nested properties(xml, "Properties");
    xml.leaf("Property", "name", "esminiController", "value", "ExternalController");
}

}  // namespace

void Writer::init(Xml& xml) {
    Nested init(xml, "Init");
    init.in("Actions");
    if (scenario.traffic.vehicles > 0) ambientTraffic(xml);
    if (scenario.environment.set) environment(xml);
    for (int i = 0; i < int(scenario.actors.size()); ++i) startOf(xml, i);
}

void Writer::ambientTraffic(Xml& xml) const {
    Nested action(xml, "GlobalAction");
    action.in("TrafficAction", "trafficName", "ambient")
        .in("TrafficSwarmAction", "semiMajorAxis", 250, "semiMinorAxis", 250, "innerRadius", 30, "offset", 0, "numberOfVehicles",
            scenario.traffic.vehicles, "velocity", number(scenario.traffic.speed));
    xml.leaf("CentralObject", "entityRef", nameOf(ego()));
    const Nested traffic(xml, "TrafficDefinition", "name", "ambient");
    {
        const Nested categories(xml, "VehicleCategoryDistribution");
        xml.leaf("VehicleCategoryDistributionEntry", "category", "car", "weight", 1);
    }
    Nested controllers(xml, "ControllerDistribution");
    controllers.in("ControllerDistributionEntry", "weight", 1).in("Controller", "name", "ambient");
    xml.leaf("ParameterDeclarations");
    xml.leaf("Properties");
}

void Writer::environment(Xml& xml) const {
    constexpr float kClearSight = 100000;  // m
    constexpr float kFreezing = 273.15f;   // K
    ScenarioEnvironment e = scenario.environment;
    e.date = dayOfCalendar(e.date);
    const SunPlace sun = scenarioSun(map, e);

    Nested action(xml, "GlobalAction");
    action.in("EnvironmentAction").in("Environment", "name", "environment");
    xml.leaf("TimeOfDay", "animation", e.animate ? "true" : "false", "dateTime", dateTime(e));
    {
        const Nested weather(xml, "Weather", "atmosphericPressure", 101325, "temperature", number(e.temperature + kFreezing),
                             "fractionalCloudCover", nameIn(kOktas, e.cloud));
        xml.leaf("Sun", "azimuth", number(glm::radians(sun.azimuth)), "elevation", number(glm::radians(sun.elevation)),
                 options.oscMinor >= 3 ? "illuminance" : "intensity", number(daylightLux(sun.elevation, e.cloud)));
        xml.leaf("Fog", "visualRange", number(e.fog > 0 ? e.fog : kClearSight));
        xml.leaf("Precipitation", "precipitationType", nameIn(kPrecipitation, e.precip), "precipitationIntensity",
                 number(e.precip ? e.precipRate : 0));
        xml.leaf("Wind", "direction", number(glm::radians(double(e.wind.y))), "speed", number(e.wind.x));
    }
    xml.leaf("RoadCondition", "frictionScaleFactor", number(e.friction), "wetness", nameIn(kWetness, e.wetness));
}

void Writer::startOf(Xml& xml, int i) {
    const ScenarioActor& actor = scenario.actors[i];
    const bool object = actor.kind == ActorKind::Object, pedestrian = actor.kind == ActorKind::Pedestrian;
    const Nested element(xml, "Private", "entityRef", actor.name);
    if (const std::optional<Place> place = startPlace(i)) {
        Nested action(xml, "PrivateAction");
        action.in("TeleportAction");
        writePlace(xml, *place);
    }
    if (!object) {
        const Nested action(xml, "PrivateAction");
        startSpeed(xml, i);
    }
    if (std::count(scenario.hidden.begin(), scenario.hidden.end(), i)) writeVisibility(xml, false);
    if (!actor.route.empty() && !object && !pedestrian) startRoute(xml, actor);
    straightOn(xml, i);
    if (actor.control == 1) writeExternalController(xml);
}

std::optional<Place> Writer::startPlace(int i) {
    const ScenarioActor& actor = scenario.actors[i];
    const bool besideLane = actor.kind == ActorKind::Pedestrian && actor.lateral != 0;
    const std::optional<Crossing> walk = besideLane ? crossing(actor) : std::nullopt;
    if (besideLane && !walk) {
        fail(actor.name + ": no such road");
        return {};
    }
    const ScenarioPoint at{actor.road, actor.lane, actor.s, actor.lateral};
    std::optional<Place> place = placeOf(at, actor, actorField(i, ""));
    if (!place) {
        if (walk) return WorldPlace{walk->from, headingTo(walk->from, walk->to)};
        fail(actor.name + " is not on an exported lane");
        return {};
    }
    if (std::holds_alternative<WorldPlace>(*place) && drivesItself(i)) {
        if (const std::optional<LanePlace> inside = insideJunction(i)) return inside;
        if (actor.speed > 0)
            notes.push_back(actor.name + " starts inside a junction, and simulators may take another way out of it");
    }
    const ScenarioParam* ahead = paramOf(actorField(i, "ahead"));
    if (ahead && scenario.actors[ego()].road == actor.road) {
        place = lanePlace(at, &actor, actorField(i, ""));
        std::get<LanePlace>(*place).s = besideEgo(i, *ahead);
    }
    if (LanePlace* lane = std::get_if<LanePlace>(&*place); lane && !besideLane) {
        // A lane without a direction leads along the road here, but the way of its side there.
        const Profile& profile = map.road(actor.road)->profile;
        const bool along = (lane->lane < 0) != keepsLeft(profile, countryProfile(map.country));
        const bool back = profile.lanes[std::max(actor.lane, 0)].dir == 0 && !along;
        if (actor.reverse != back) lane->turned = "3.14159265";
    }
    return place;
}

void Writer::startSpeed(Xml& xml, int i) const {
    writeSpeed(xml, val(actorField(i, "speed"), scenario.actors[i].speed), "0", "step");
}

}  // namespace osc
