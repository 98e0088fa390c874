// Stories, acts, groups and maneuvers only order what happens: all that a scenario knows are events.

#include <algorithm>
#include <charconv>
#include <map>
#include <set>

#include "formats/openscenario/osc_reader.h"
#include "scenario/scenario_edit.h"

namespace osc {

using Action = ScenarioEvent::Action;
using Kind = ScenarioCondition::Kind;

namespace {

// Nothing happens before its act starts, which is when everything begins that waits for nothing.
void startWithAct(ScenarioEvent& event, float start) {
    bool timed = !event.when.empty() && (event.any || start <= 0);
    for (ScenarioCondition& condition : event.when) {
        if (condition.kind == Kind::AtTime) condition.value = std::max(condition.value, start);
        timed = timed || condition.kind == Kind::AtTime || condition.kind == Kind::AfterEvent;
    }
    if (!timed) event.when.push_back({.value = start, .at = {}});
}

}  // namespace

void Reader::readStories(const Node& storyboard) {
    for (const Node& story : storyboard.children("Story"))
        for (const Node& act : story.children("Act")) {
            const float start = startOf(act);
            elements_.try_emplace("story/" + text(story, "name"), Element{.start = start});
            elements_["act/" + text(act, "name")] = {.start = start};
            for (const Node& group : act.children("ManeuverGroup")) readGroup(group, start);
        }

    std::set<int> needless;
    for (const Event& event : events_)
        if (goesWithoutSaying(event)) needless.insert(event.id);
    std::erase_if(events_, [&](const Event& event) { return needless.contains(event.id); });
    restoreOrder();
    storeEvents();
}

float Reader::startOf(const Node& act) {
    float start = 0;
    for (const Node& group : act.child("StartTrigger").children("ConditionGroup"))
        for (const Node& condition : group.children("Condition")) {
            if (const Node time = condition.child("ByValueCondition").child("SimulationTimeCondition"))
                start = std::max(start, float(number(time, "value", 0)));
            else
                note("What the act " + text(act, "name") + " waits for was left out.");
        }
    return start;
}

void Reader::readGroup(const Node& group, float start) {
    elements_["maneuverGroup/" + text(group, "name")] = {.start = start};
    std::vector<int> actors;
    bool strangers = false;
    for (const Node& reference : group.child("Actors").children("EntityRef")) {
        const std::string name = text(reference, "entityRef");
        const Node entities = group.root().child("OpenSCENARIO").child("Entities");
        if (const int actor = actorNamed(name); actor >= 0)
            actors.push_back(actor);
        else
            strangers = strangers || !entities.find_child_by_attribute("ScenarioObject", "name", name.c_str());
    }
    if (strangers || !group.child("Actors").child("EntityRef"))
        note("A maneuver group for several actors (or none) was left out.");
    if (actors.empty()) return;
    if (group.child("CatalogReference")) note("A maneuver from a catalogue was left out.");
    for (const Node& maneuver : group.children("Maneuver"))
        for (const Node& event : maneuver.children("Event")) readEvent(event, actors, start);
}

Reader::Company Reader::companyIn(const Node& event) {
    Company company;
    for (const Node& action : event.children("Action")) {
        const Node own = action.child("PrivateAction"), signals = action.child("GlobalAction").child("InfrastructureAction");
        if (const Node speed = own.child("LongitudinalAction").child("SpeedAction"))
            company.pace =
                float(number(speed.child("SpeedActionTarget").child("AbsoluteTargetSpeed"), "value", -1, company.paceParam));
        if (own.child("RoutingAction").child("FollowTrajectoryAction")) company.trajectory = true;
        if (signals.child("TrafficSignalAction").child("TrafficSignalControllerAction")) company.controller = true;
    }
    return company;
}

void Reader::readEvent(const Node& node, const std::vector<int>& actors, float start) {
    const Company company = companyIn(node);
    Event event;
    event.start = start;
    readTrigger(node.child("StartTrigger"), event);

    const std::string name = text(node, "name");
    Element all;
    for (const int actor : actors)
        for (const Node& action : node.children("Action")) {
            Event made = event;
            made.id = int(events_.size());
            made.is.actor = actor;
            if (!readAction(action, company, made)) continue;
            made.is.name = all.first < 0 ? name : name + "_" + std::to_string(made.id - all.first);
            events_.push_back(std::move(made));
            all = {.first = all.first < 0 ? events_.back().id : all.first, .last = events_.back().id};
            elements_["action/" + text(action, "name")] = {.first = all.last, .last = all.last};
        }
    if (all.first < 0) return;
    elements_["event/" + name] = {.first = all.first, .last = all.first};
    Element& maneuver = elements_["maneuver/" + text(node.parent(), "name")];
    maneuver = {.first = maneuver.first < 0 ? all.first : maneuver.first, .last = all.last};
}

void Reader::readTrigger(const Node& trigger, Event& event) {
    const auto groups = trigger.children("ConditionGroup");
    event.is.any = std::distance(groups.begin(), groups.end()) > 1;
    for (const Node& group : groups)
        for (const Node& node : group.children("Condition")) {
            event.triggered = true;
            if (event.is.any && node.previous_sibling("Condition")) {
                note("A trigger with several groups of several conditions was simplified to one condition per group.");
                break;
            }
            std::optional<Condition> condition = readCondition(node);
            if (!condition) continue;
            event.when.push_back(std::move(*condition));
            int param = -1;
            const float delay = float(number(node, "delay", 0, param));
            if (delay < event.is.delay) continue;
            event.is.delay = delay;
            event.drive("delay", param);
        }
}

// What a file must say, but a scenario need not: that somebody drives on as before, and that who has crossed the road stands.
bool Reader::goesWithoutSaying(const Event& event) const {
    const ScenarioActor& actor = scenario.actors[event.is.actor];
    const bool changesSpeed = event.is.action == Action::ChangeSpeed || event.is.action == Action::Stop;
    if (!changesSpeed || event.when.size() != 1) return false;
    const Condition& when = event.when.front();
    if (when.is.kind == Kind::AtTime)
        return events_.size() == 1 && when.is.value + event.is.delay + event.is.duration <= 0 && event.is.target == actor.speed;

    const auto awaited = elements_.find(when.awaited);
    if (actor.kind != ActorKind::Pedestrian || event.is.action != Action::Stop || !when.is.end) return false;
    if (awaited == elements_.end() || awaited->second.last < 0) return false;
    const ScenarioEvent& before = events_[awaited->second.last].is;
    return before.actor == event.is.actor && (before.action == Action::WalkAcross || before.action == Action::FollowPath);
}

// Files have the events actor by actor. Names that our export made up tell where each stood, and are needed no longer.
void Reader::restoreOrder() {
    std::map<int, Event> ordered;
    for (const Event& event : events_) {
        const std::string start = entities_[event.is.actor].name + "_e";
        const std::string_view name = event.is.name;
        int place = 0;
        const auto [end, error] =
            std::from_chars(name.data() + std::min(start.size(), name.size()), name.data() + name.size(), place);
        if (!name.starts_with(start) || error != std::errc() || end != name.data() + name.size()) return;
        if (place < 0 || !ordered.try_emplace(place, event).second) return;
    }
    events_.clear();
    for (auto& [place, event] : ordered) {
        event.is.name.clear();
        events_.push_back(std::move(event));
    }
}

void Reader::storeEvents() {
    std::map<int, int> places;  // by id
    for (const Event& event : events_) places.try_emplace(event.id, int(places.size()));
    for (Event& event : events_) {
        const int index = int(scenario.events.size());
        const std::string fields = "event." + std::to_string(index) + ".";
        for (const ScenarioBinding& binding : event.drives) scenario.bindings.push_back({fields + binding.field, binding.param});
        for (Condition& condition : event.when) {
            if (condition.is.kind == Kind::AfterEvent && !resolve(condition, index, places)) continue;
            if (condition.param >= 0)
                scenario.bindings.push_back(
                    {fields + "when." + std::to_string(event.is.when.size()) + ".value", condition.param});
            event.is.when.push_back(condition.is);
        }
        const bool lost = event.is.when.empty();
        startWithAct(event.is, event.start);
        scenario.events.push_back(std::move(event.is));
        if (lost && event.triggered)
            note(eventName(scenario, index) + " starts at once: nothing that it waits for could be read.");
    }
}

// From the name of what the event at `index` waits for to an event, or to the time when acts start.
bool Reader::resolve(Condition& condition, int index, const std::map<int, int>& places) {
    const auto found = elements_.find(condition.awaited);
    if (found != elements_.end()) {
        const Element& element = found->second;
        const auto event = places.find(condition.is.end ? element.last : element.first);
        if (event != places.end() && event->second != index) {
            condition.is.event = event->second;
            return true;
        }
        if (element.first < 0 && !condition.is.end) {
            condition.is = {.value = element.start, .at = {}};
            return true;
        }
    }
    note("A condition waiting for " + condition.awaited.substr(condition.awaited.find('/') + 1) +
         " (not an event here) was left out.");
    return false;
}

}  // namespace osc
