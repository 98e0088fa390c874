#include "editor/panels/scenario_texts.h"

#include <cstdarg>
#include <cstdio>

#include "model/country.h"
#include "scenario/scenario_edit.h"

namespace {

std::string print(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string print(const char* format, ...) {
    char text[200];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return text;
}

std::string actorName(const Scenario& scenario, int actor) {
    return actor >= 0 && actor < int(scenario.actors.size()) ? scenario.actors[actor].name : "?";
}

std::string actionDetail(const Scenario& scenario, const ScenarioEvent& event) {
    switch (event.action) {
        case ScenarioEvent::Action::ChangeSpeed:
            return print(" to %.0f %s", msToShown(event.target), speedUnit(shownCountry()));
        case ScenarioEvent::Action::ChangeLane:
            return print(" to lane %d", event.lane + 1);
        case ScenarioEvent::Action::KeepGap:
            return print(" %.1f %s behind ", event.gap, event.timeGap ? "s" : "m") + actorName(scenario, event.other);
        default:
            return "";
    }
}

std::string conditionText(const Scenario& scenario, const ScenarioCondition& condition) {
    using Kind = ScenarioCondition::Kind;
    constexpr const char* kLights[] = {"green", "amber", "red"};
    switch (condition.kind) {
        case Kind::AtTime:
            return print("at %.1f s", condition.value);
        case Kind::CloserThan:
            return print("within %.0f m", condition.value);
        case Kind::AfterTravelling:
            return print("after %.0f m", condition.value);
        case Kind::TimeToCollision:
            return print("TTC < %.1f s", condition.value);
        case Kind::TimeGap:
            return print("gap < %.1f s", condition.value);
        case Kind::SignalStep:
            return print("light on road %u %s", condition.road,
                         kLights[condition.state == 0 || condition.state == 1 ? condition.state : 2]);
        case Kind::AfterEvent:
            return "after " + eventName(scenario, condition.event) + (condition.end ? " ends" : " starts");
        default:
            return conditionName(condition.kind);
    }
}

}  // namespace

std::string eventSummary(const Scenario& scenario, int index) {
    if (index < 0 || index >= int(scenario.events.size())) return "";
    const ScenarioEvent& event = scenario.events[index];
    std::string text = actorName(scenario, event.actor) + ": " + actionName(event.action) + actionDetail(scenario, event);
    const char* separator = " (";
    for (const ScenarioCondition& condition : event.when) {
        text += separator + conditionText(scenario, condition);
        separator = event.any ? " or " : " and ";
    }
    return event.when.empty() ? text : text + ")";
}

std::string fmtUnit(ScenarioParam::Unit unit, float value) {
    switch (unit) {
        case ScenarioParam::Unit::Speed:
            return print("%.1f %s", msToShown(value), speedUnit(shownCountry()));
        case ScenarioParam::Unit::Metres:
            return print("%.2f m", value);
        case ScenarioParam::Unit::Seconds:
            return print("%.2f s", value);
        case ScenarioParam::Unit::Acceleration:
            return print("%.1f m/s2", value);
        default:
            return print("%.3g", value);
    }
}
