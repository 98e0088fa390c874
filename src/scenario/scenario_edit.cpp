#include "scenario/scenario_edit.h"

#include <algorithm>
#include <cstdlib>

namespace {

template <class List>
bool has(const List& list, int index) {
    return index >= 0 && index < static_cast<int>(list.size());
}

// What `index` is once the entry `erased` has gone from its list.
int after(int erased, int index, int replacement) {
    return index == erased ? replacement : index > erased && index != kGoneActor ? index - 1 : index;
}

// Field paths that begin with `prefix` and an index: those of the erased entry go, later ones move up.
void renumberBindings(Scenario& scenario, const std::string& prefix, int erased) {
    std::erase_if(scenario.bindings, [&](ScenarioBinding& binding) {
        if (!binding.field.starts_with(prefix)) return false;
        const long index = std::strtol(binding.field.c_str() + prefix.size(), nullptr, 10);
        if (index == erased || index < 0) return true;
        const size_t rest = binding.field.find('.', prefix.size());
        binding.field = prefix + std::to_string(index > erased ? index - 1 : index) +
                        (rest == std::string::npos ? "" : binding.field.substr(rest));
        return false;
    });
}

bool needsOther(ScenarioEvent::Action action) {
    return action == ScenarioEvent::Action::KeepGap || action == ScenarioEvent::Action::ArriveInSync;
}

bool watchesActor(ScenarioCondition::Kind kind) {
    using enum ScenarioCondition::Kind;
    return kind != AtTime && kind != SignalStep && kind != AfterEvent;
}

bool watchesTwo(ScenarioCondition::Kind kind) { return comparesActors(kind) || kind == ScenarioCondition::Kind::Collides; }

// Who watched or followed the erased one does not turn to somebody else: the outcome would change without a word.
void renumberActors(Scenario& scenario, int erased) {
    for (ScenarioEvent& event : scenario.events) {
        event.actor = after(erased, event.actor, 0);
        event.other = after(erased, event.other, needsOther(event.action) ? kGoneActor : 0);
        for (ScenarioCondition& condition : event.when) {
            condition.subject = after(erased, condition.subject, watchesActor(condition.kind) ? kGoneActor : -1);
            condition.other = after(erased, condition.other, watchesTwo(condition.kind) ? kGoneActor : 0);
        }
    }
    for (ScenarioCriterion& criterion : scenario.criteria) criterion.actor = after(erased, criterion.actor, -1);
    std::erase(scenario.hidden, erased);
    for (int& actor : scenario.hidden) actor = after(erased, actor, 0);
    renumberBindings(scenario, "actor.", erased);
}

}  // namespace

void eraseScenarioActor(Scenario& scenario, int actor) {
    if (!has(scenario.actors, actor) || scenario.actors.size() < 2) return;
    const bool wasEgo = scenario.actors[actor].ego;
    scenario.actors.erase(scenario.actors.begin() + actor);
    for (int i = static_cast<int>(scenario.events.size()) - 1; i >= 0; --i)
        if (scenario.events[i].actor == actor) eraseScenarioEvent(scenario, i);
    renumberActors(scenario, actor);

    if (wasEgo || egoOf(scenario) < 0) scenario.actors.front().ego = true;
}

void eraseScenarioEvent(Scenario& scenario, int event) {
    if (!has(scenario.events, event)) return;
    const auto waits = [](const ScenarioCondition& c) { return c.kind == ScenarioCondition::Kind::AfterEvent; };
    for (int i = 0; i < static_cast<int>(scenario.events.size()); ++i)
        for (int k = static_cast<int>(scenario.events[i].when.size()) - 1; k >= 0; --k) {
            const ScenarioCondition& condition = scenario.events[i].when[k];
            if (!waits(condition) || condition.event != event) continue;
            if (scenario.events[i].when.size() > 1)
                eraseScenarioCondition(scenario, i, k);
            else
                scenario.events[i].when[k].event = -1;  // with nothing to wait for, it would start at once
        }
    scenario.events.erase(scenario.events.begin() + event);
    for (ScenarioEvent& other : scenario.events)
        for (ScenarioCondition& condition : other.when)
            if (waits(condition)) condition.event = after(event, condition.event, -1);
    renumberBindings(scenario, "event.", event);
}

void eraseScenarioCondition(Scenario& scenario, int event, int condition) {
    if (!has(scenario.events, event) || !has(scenario.events[event].when, condition)) return;
    std::vector<ScenarioCondition>& when = scenario.events[event].when;
    when.erase(when.begin() + condition);
    renumberBindings(scenario, "event." + std::to_string(event) + ".when.", condition);
}

void eraseScenarioParam(Scenario& scenario, int param) {
    if (!has(scenario.params, param)) return;
    scenario.params.erase(scenario.params.begin() + param);
    std::erase_if(scenario.bindings, [&](const ScenarioBinding& binding) { return binding.param == param; });
    for (ScenarioBinding& binding : scenario.bindings) binding.param = after(param, binding.param, -1);
}

bool comparesActors(ScenarioCondition::Kind kind) {
    using enum ScenarioCondition::Kind;
    return kind == CloserThan || kind == TimeToCollision || kind == TimeGap || kind == RelativeSpeed;
}

bool namesOneActorTwice(const ScenarioEvent& event, const ScenarioCondition& condition) {
    const int subject = condition.subject >= 0 ? condition.subject : event.actor;
    return watchesTwo(condition.kind) && subject >= 0 && condition.other == subject;
}

void nameSomebodyElse(const Scenario& scenario, const ScenarioEvent& event, ScenarioCondition& condition) {
    if (!namesOneActorTwice(event, condition)) return;
    const auto& actors = scenario.actors;
    int other = egoOf(scenario);
    if (!has(actors, other) || other == condition.other) other = condition.other == 0 ? 1 : 0;
    if (has(actors, other)) condition.other = other;
}

std::string eventName(const Scenario& scenario, int event) {
    if (!has(scenario.events, event)) return "event";
    const ScenarioEvent& e = scenario.events[event];
    if (!e.name.empty()) return e.name;
    return (has(scenario.actors, e.actor) ? scenario.actors[e.actor].name : "actor") + kEventNumber + std::to_string(event);
}
