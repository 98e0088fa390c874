// What must hold for an event to start: one condition's kind, whom it looks at, and its limit.

#include <algorithm>
#include <iterator>
#include <string>

#include "editor/panels/scenario/event_editor.h"
#include "editor/panels/scenario/scenario_rows.h"
#include "editor/shown_speed.h"
#include "scenario/scenario_edit.h"
#include "scenario/signal_groups.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

using Condition = ScenarioCondition;
using Kind = Condition::Kind;

// What a kind is asked with.
struct Form {
    bool subject;                 // whose state is tested
    const char* other;            // the word before the second actor, null for none
    DragRange range;              // of the value; a typed one may lie outside
    const char* format;           // null for no value
    const char* above = nullptr;  // the same where the value is to be passed, which only imported scenarios ask for
    bool speed = false;           // the value is one, and its rule can be turned round
};
constexpr Form kForms[] = {
    {false, nullptr, {0.1f, 0, 3600}, "at %.1f s"},
    {true, "to", {0.5f, 0.5f, 2000}, "within %.0f m", "beyond %.0f m"},
    {true, nullptr, {1, 0, 100000}, "after %.0f m"},
    {true, "to", {0.02f, 0.1f, 30}, "below %.2f s", "above %.2f s"},
    {true, "to", {0.02f, 0.1f, 30}, "below %.2f s", "above %.2f s"},
    {true, "to", {0.5f, -300, 300}, "%.0f km/h", nullptr, true},  // a relative speed may be negative
    {true, nullptr, {0.5f, 0, 300}, "%.0f km/h", nullptr, true},
    {true, nullptr, {0.1f, 0.5f, 50}, "within %.1f m", "beyond %.1f m"},
    {true, "with", {}, nullptr},
    {true, nullptr, {0.1f, 0, 600}, "for %.1f s"},
    {true, nullptr, {0.1f, 0, 600}, "for %.1f s"},
    {false, nullptr, {}, nullptr},
    {false, nullptr, {}, nullptr},
};
static_assert(std::size(kForms) == kConditionKindCount);

// Asked in every frame: the slow question, how many roads meet there, comes last.
bool anySignals(const Network& map) {
    return std::any_of(map.nodes.begin(), map.nodes.end(),
                       [&](const Node& node) { return node.control == JunctionControl::Signals && node.isIntersection(map); });
}

class ConditionRows {
public:
    ConditionRows(ScenarioRows rows, int event, int index)
        : rows_(rows), event_(rows.scenario.events[event]), condition_(event_.when[index]), eventIndex_(event), index_(index) {}

    // Whether the condition is to go.
    bool draw() {
        kindList();
        ImGui::SameLine();
        const bool removed = firstClick(smallButton("x"));
        ui::tip("Removes the condition");
        ImGui::Indent(14 * ui::dpi());
        const Form& form = kForms[int(condition_.kind)];
        if (form.subject) actors(form);
        if (form.format) value(form);
        if (condition_.centres) note("Counted between the vehicles' centres.");
        if (condition_.rising) note("Counts once it turns so, not when it is so from the start.");
        if (condition_.kind == Kind::OffRoad)
            note("Happens to whoever walks or follows a path, never to a car that somebody drives.");
        if (condition_.kind == Kind::ReachesPoint)
            scenarioPointPicker(rows_.editor, "point", {ScHandle::ConditionPoint, -1, eventIndex_, index_}, condition_.at);
        if (condition_.kind == Kind::SignalStep) signalStep();
        if (condition_.kind == Kind::AfterEvent) afterEvent();
        ImGui::Unindent(14 * ui::dpi());
        return removed;
    }

private:
    ScenarioRows rows_;
    ScenarioEvent& event_;
    Condition& condition_;
    int eventIndex_, index_;

    const ScenarioActor* actor() const {
        const auto& actors = rows_.scenario.actors;
        return event_.actor >= 0 && event_.actor < int(actors.size()) ? &actors[event_.actor] : nullptr;
    }

    void kindList() {
        const auto kinds = [] {
            std::vector<ScenarioRows::Choice> choices;
            for (int i = 0; i < kConditionKindCount; ++i) choices.push_back({i, conditionName(Kind(i))});
            return choices;
        };
        const auto picked =
            rows_.pick("##kind", 190, conditionName(condition_.kind, condition_.greater), int(condition_.kind), kinds);
        if (!picked) return;
        rows_.edit([&] {
            condition_.kind = Kind(*picked);
            condition_.greater = condition_.rising = condition_.centres = false;
            const ScenarioActor* from = actor();
            if (condition_.kind == Kind::ReachesPoint && !condition_.at.road && from)
                condition_.at = {from->road, from->lane, from->s, 0};
            if (gone(condition_.subject)) condition_.subject = -1;
            if (gone(condition_.other) || (comparesActors(condition_.kind) && condition_.other < 0)) condition_.other = 0;
            nameSomebodyElse(rows_.scenario, event_, condition_);
        });
    }

    bool gone(int actor) const { return actor >= int(rows_.scenario.actors.size()); }

    // `nobody` is what -1 stands for; null when an actor must be named.
    std::optional<int> actorList(const char* id, int actor, const char* nobody) {
        return rows_.pick(id, 112, actor >= 0 || !nobody ? rows_.actorName(actor) : nobody, actor, [&] {
            std::vector<ScenarioRows::Choice> choices = rows_.actors();
            if (nobody) choices.insert(choices.begin(), {-1, nobody});
            return choices;
        });
    }

    void actors(const Form& form) {
        const std::string itself = "itself (" + rows_.actorName(event_.actor) + ")";
        ImGui::AlignTextToFramePadding();
        ImGui::TextDisabled("of");
        ImGui::SameLine();
        if (const auto picked = actorList("##subject", condition_.subject, itself.c_str()))
            rows_.edit([&] {
                condition_.subject = *picked;
                nameSomebodyElse(rows_.scenario, event_, condition_);
            });
        if (!form.other) return;
        ImGui::SameLine();
        ImGui::TextDisabled("%s", form.other);
        ImGui::SameLine();
        if (const auto picked = actorList("##other", condition_.other, condition_.kind == Kind::Collides ? "anyone" : nullptr))
            rows_.edit([&] { condition_.other = *picked; });
    }

    void value(const Form& form) {
        if (form.speed) {
            rows_.oneOrOther("##rule", 80, condition_.greater, "below", "above");
            ImGui::SameLine();
        }
        const std::string field = "event." + std::to_string(eventIndex_) + ".when." + std::to_string(index_) + ".value";
        const std::string format = form.speed                         ? speedFmt(form.format)
                                   : condition_.greater && form.above ? form.above
                                                                      : form.format;
        rows_.number("##value", 110, field, condition_.value, form.range, format.c_str(), form.speed ? shownPerMs() : 1, 0);
    }

    void signalStep() {
        const Network& map = rows_.editor.network;
        const std::string junction = condition_.node ? "junction " + std::to_string(condition_.node) : "junction?";
        if (const auto node = rows_.pick("##node", 120, junction, int(condition_.node), [&] { return signalledJunctions(map); }))
            rows_.edit([&] { watch(uint32_t(*node)); });

        sameLineIfRoom(140);
        const std::string approach = condition_.road ? "light on road " + std::to_string(condition_.road) : "approach?";
        const auto road = rows_.pick("##road", 140, approach, int(condition_.road), [&] {
            std::vector<ScenarioRows::Choice> choices;
            for (const RoadEnd& end : approaches())
                choices.push_back({int(end.road), "road " + std::to_string(end.road) + "  (" + approachName(map, end) + ")"});
            return choices;
        });
        if (road) rows_.edit([&] { condition_.road = uint32_t(*road); });

        constexpr const char* kStates[] = {"turns green", "turns amber", "turns red"};
        sameLineIfRoom(110);
        rows_.pickInto("##state", 110, kStates[std::clamp(condition_.state, 0, 2)], condition_.state, [&] {
            return std::vector<ScenarioRows::Choice>{{0, kStates[0]}, {1, kStates[1]}, {2, kStates[2]}};
        });
        if (!anySignals(map)) note("(no junction on this map has signals)");
        note("esmini runs no signal plans: there the light only turns when an event sets it.");
    }

    std::vector<RoadEnd> approaches() const {
        std::vector<RoadEnd> ends = roadEnds(rows_.editor.network, rows_.editor.geoCache, condition_.node);
        std::erase_if(ends, [](const RoadEnd& end) { return end.inLanes.empty(); });
        return ends;
    }

    // The light that the event's own actor comes to, if it comes here.
    void watch(uint32_t node) {
        condition_.node = node;
        condition_.road = 0;
        const ScenarioActor* from = actor();
        for (const RoadEnd& end : approaches())
            if (!condition_.road || (from && end.road == from->road)) condition_.road = end.road;
    }

    void afterEvent() {
        const Scenario& scenario = rows_.scenario;
        const bool known = condition_.event >= 0 && condition_.event < int(scenario.events.size());
        rows_.pickInto("##event", 160, known ? eventName(scenario, condition_.event) : "event?", condition_.event, [&] {
            std::vector<ScenarioRows::Choice> choices;
            for (int i = 0; i < int(scenario.events.size()); ++i)
                if (i != eventIndex_) choices.push_back({i, eventName(scenario, i)});
            return choices;
        });
        ImGui::SameLine();
        rows_.oneOrOther("##end", 80, condition_.end, "starts", "ends");
    }
};

}  // namespace

void uiScenarioCondition(Editor& editor, Scenario& scenario, int event, int condition, bool& changed) {
    ImGui::PushID(condition);
    if (condition > 0) {
        ImGui::AlignTextToFramePadding();
        ImGui::TextDisabled(scenario.events[event].any ? "or" : "and");
        ImGui::SameLine();
    }
    const bool removed = ConditionRows({editor, scenario, changed}, event, condition).draw();
    ImGui::PopID();
    if (!removed) return;
    changed |= edit(editor, [&](Network&) { eraseScenarioCondition(scenario, event, condition); });
}
