#include "editor/panels/scenario/scenario_texts.h"

#include "editor/shown_speed.h"
#include "model/country.h"
#include "model/text.h"
#include "scenario/scenario_edit.h"

namespace {

std::string actorName(const Scenario& scenario, int actor) {
    return actor >= 0 && actor < int(scenario.actors.size()) ? scenario.actors[actor].name : "?";
}

std::string actionDetail(const Scenario& scenario, const ScenarioEvent& event) {
    switch (event.action) {
        case ScenarioEvent::Action::ChangeSpeed:
            return formatted(" to %.0f %s", msToShown(event.target), speedUnit(shownCountry()));
        case ScenarioEvent::Action::ChangeLane:
            return formatted(" to lane %d", event.lane + 1);
        case ScenarioEvent::Action::KeepGap:
            return formatted(" %.1f %s behind ", event.gap, event.timeGap ? "s" : "m") + actorName(scenario, event.other);
        default:
            return "";
    }
}

std::string conditionText(const Scenario& scenario, const ScenarioCondition& condition) {
    using Kind = ScenarioCondition::Kind;
    constexpr const char* kLights[] = {"green", "amber", "red"};
    const char sign = condition.greater ? '>' : '<';
    switch (condition.kind) {
        case Kind::AtTime:
            return formatted("at %.1f s", condition.value);
        case Kind::CloserThan:
            return formatted(condition.greater ? "beyond %.0f m" : "within %.0f m", condition.value);
        case Kind::AfterTravelling:
            return formatted("after %.0f m", condition.value);
        case Kind::TimeToCollision:
            return formatted("TTC %c %.1f s", sign, condition.value);
        case Kind::TimeGap:
            return formatted("gap %c %.1f s", sign, condition.value);
        case Kind::SignalStep:
            return formatted("light on road %u %s", condition.road,
                             kLights[condition.state == 0 || condition.state == 1 ? condition.state : 2]);
        case Kind::AfterEvent:
            return "after " + eventName(scenario, condition.event) + (condition.end ? " ends" : " starts");
        default:
            return conditionName(condition.kind, condition.greater);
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
            return formatted("%.1f %s", msToShown(value), speedUnit(shownCountry()));
        case ScenarioParam::Unit::Metres:
            return formatted("%.2f m", value);
        case ScenarioParam::Unit::Seconds:
            return formatted("%.2f s", value);
        case ScenarioParam::Unit::Acceleration:
            return formatted("%.1f m/s2", value);
        default:
            return formatted("%.3g", value);
    }
}
