#include <algorithm>
#include <iterator>

#include "formats/openscenario/osc_reader.h"

namespace osc {

namespace {

using Kind = ScenarioCondition::Kind;

struct EntityKind {
    std::string_view element;
    Kind kind;
    const char* value;
    double otherwise = 0;
    bool measures = false;  // to another actor
    bool above = false;     // can hold above its value as well as below
};
constexpr EntityKind kEntityKinds[] = {
    {"TimeHeadwayCondition", Kind::TimeGap, "value", 0, true},
    {"TimeToCollisionCondition", Kind::TimeToCollision, "value", 0, true},
    {"RelativeDistanceCondition", Kind::CloserThan, "value", 0, true},
    {"RelativeSpeedCondition", Kind::RelativeSpeed, "value", 0, true, true},
    {"SpeedCondition", Kind::Speed, "value", 0, false, true},
    {"TraveledDistanceCondition", Kind::AfterTravelling, "value"},
    {"StandStillCondition", Kind::StandsStill, "duration"},
    {"OffroadCondition", Kind::OffRoad, "duration"},
    {"CollisionCondition", Kind::Collides, "value"},
    {"DistanceCondition", Kind::ReachesPoint, "value"},
    {"ReachPositionCondition", Kind::ReachesPoint, "tolerance", 2},
};

int stateOf(std::string state) {
    constexpr int kGreen = 0, kYellow = 1, kRed = 2;
    std::transform(state.begin(), state.end(), state.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
    const auto says = [&](const char* word) { return state.find(word) != std::string::npos; };
    if (!says(";")) return says("green") ? kGreen : says("yellow") || says("amber") ? kYellow : kRed;

    // The lamps from top to bottom, the green one last.
    const bool three = std::count(state.begin(), state.end(), ';') == 2;
    if (!state.ends_with(";off")) return kGreen;
    return three && state.starts_with("off;") && state != "off;off;off" ? kYellow : kRed;
}

}  // namespace

std::optional<Reader::Condition> Reader::readCondition(const Node& node) {
    const Node value = node.child("ByValueCondition").first_child(), entity = node.child("ByEntityCondition");
    std::optional<Condition> read = value ? valueCondition(value) : entity ? entityCondition(entity) : std::nullopt;
    if (read) read->is.value = std::max(read->is.value, 0.f);
    return read;
}

std::optional<Reader::Condition> Reader::valueCondition(const Node& node) {
    const std::string_view name = node.name();
    Condition condition;
    if (name == "SimulationTimeCondition" && !text(node, "rule").starts_with("less")) {
        condition.is.value = float(number(node, "value", 0, condition.param));
    } else if (name == "TrafficSignalCondition") {
        const Light* light = lightNamed(text(node, "name"));
        if (!light) {
            note("A condition on a traffic light this map does not have was left out.");
            return {};
        }
        condition.is.kind = Kind::SignalStep;
        condition.is.node = light->node;
        condition.is.road = light->road;
        condition.is.state = stateOf(text(node, "state"));
    } else if (name == "StoryboardElementStateCondition") {
        const std::string state = text(node, "state");
        condition.is.kind = Kind::AfterEvent;
        condition.is.end = state.find("end") != std::string::npos || state == "completeState";
        condition.awaited = text(node, "storyboardElementType") + "/" + text(node, "storyboardElementRef");
    } else {
        leftOut(node);
        return {};
    }
    return condition;
}

std::optional<Reader::Condition> Reader::entityCondition(const Node& node) {
    const Node what = node.child("EntityCondition").first_child();
    const std::string name = what.name(), rule = text(what, "rule");
    const auto kind = std::find_if(std::begin(kEntityKinds), std::end(kEntityKinds),
                                   [&](const EntityKind& row) { return row.element == name; });
    if (kind == std::end(kEntityKinds)) {
        leftOut(what);
        return {};
    }
    const bool above = rule.starts_with("greater");
    if (!rule.empty() && !rule.starts_with("less") && !(above && kind->above)) {
        note("A " + name + " with the rule " + rule + " was left out.");
        return {};
    }

    const auto actorAt = [this](const Node& reference) { return actorNamed(text(reference, "entityRef")); };
    const Node subject = node.child("TriggeringEntities").child("EntityRef");
    const Node other = what.attribute("entityRef")
                           ? what
                           : what.find_node([](const Node& inner) { return inner.name() == std::string_view("EntityRef"); });
    Condition condition;
    condition.is.kind = kind->kind;
    condition.is.greater = above;
    condition.is.subject = actorAt(subject);
    condition.is.value = float(number(what, kind->value, kind->otherwise, condition.param));
    if (kind->measures || kind->kind == Kind::Collides) condition.is.other = actorAt(other);
    if ((subject && condition.is.subject < 0) || ((kind->measures || other) && condition.is.other < 0)) {
        note("A " + name + " about somebody who is not here was left out.");
        return {};
    }
    if (kind->kind == Kind::ReachesPoint) {
        const std::optional<LaneSpot> lane = laneOf(what.child("Position"), true);
        if (!lane) {
            note("A condition's position is not on this map: left out.");
            return {};
        }
        condition.is.at = lane->at;
    }
    return condition;
}

}  // namespace osc
