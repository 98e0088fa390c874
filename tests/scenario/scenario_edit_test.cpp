#include "scenario/scenario_edit.h"

#include <gtest/gtest.h>

#include "scenario/scenario_fields.h"

namespace {

using Kind = ScenarioCondition::Kind;

ScenarioCondition afterEvent(int event) {
    ScenarioCondition condition;
    condition.kind = Kind::AfterEvent;
    condition.event = event;
    return condition;
}

// Ego, Lead and Cutter with an event each; Cutter's waits for Lead's.
Scenario threeActors() {
    Scenario scenario;
    for (const char* name : {"Ego", "Lead", "Cutter"}) scenario.actors.emplace_back().name = name;
    scenario.actors[0].ego = true;
    for (int i = 0; i < 3; ++i) scenario.events.emplace_back().actor = i;
    scenario.events[2].when = {afterEvent(1), {}};
    scenario.events[2].when[1].subject = 2;
    scenario.events[0].other = 2;
    scenario.criteria.resize(2);
    scenario.criteria[0].actor = 2;
    scenario.criteria[1].actor = 1;
    scenario.hidden = {1, 2};
    return scenario;
}

std::vector<std::string> fields(const Scenario& scenario) {
    std::vector<std::string> found;
    for (const ScenarioBinding& binding : scenario.bindings) found.push_back(binding.field);
    return found;
}

}  // namespace

TEST(ScenarioEdit, RemovingAnActorKeepsWhatIsSaidAboutTheOthers) {
    Scenario scenario = threeActors();
    for (const char* field : {"actor.2.speed", "actor.1.lateral", "event.0.decel", "event.2.when.1.value", "event.1.delay"})
        scenario.bindings.push_back({field, 0});
    eraseScenarioActor(scenario, 1);

    ASSERT_EQ(2, scenario.events.size());
    EXPECT_EQ(1, scenario.events[0].other);  // Cutter, wherever he stands now
    EXPECT_EQ(1, scenario.events[1].actor);
    ASSERT_EQ(1, scenario.events[1].when.size()) << "nothing waits for an event that is gone";
    EXPECT_EQ(1, scenario.events[1].when[0].subject);
    EXPECT_EQ(1, scenario.criteria[0].actor);
    EXPECT_EQ(-1, scenario.criteria[1].actor);
    EXPECT_EQ(std::vector<int>{1}, scenario.hidden);
    EXPECT_EQ((std::vector<std::string>{"actor.1.speed", "event.0.decel", "event.1.when.0.value"}), fields(scenario));
}

TEST(ScenarioEdit, ThereIsAlwaysAnEgo) {
    Scenario scenario = threeActors();
    eraseScenarioActor(scenario, 0);
    EXPECT_TRUE(scenario.actors[0].ego);
    eraseScenarioActor(scenario, 1);
    eraseScenarioActor(scenario, 0);  // the last one stays
    ASSERT_EQ(1, scenario.actors.size());
    EXPECT_EQ("Lead", scenario.actors[0].name);
}

TEST(ScenarioEdit, RemovingAnEventOrParameterMovesTheLaterOnesUp) {
    Scenario scenario = threeActors();
    scenario.events[0].when = {afterEvent(2)};
    scenario.params.resize(3);
    scenario.bindings = {{"event.2.delay", 2}, {"event.1.delay", 0}, {"event.0.delay", 1}};
    eraseScenarioEvent(scenario, 1);
    EXPECT_EQ(1, scenario.events[0].when[0].event);
    EXPECT_EQ((std::vector<std::string>{"event.1.delay", "event.0.delay"}), fields(scenario));
    eraseScenarioParam(scenario, 1);
    ASSERT_EQ(1, scenario.bindings.size());
    EXPECT_EQ(1, scenario.bindings[0].param);
    eraseScenarioEvent(scenario, 7);
    EXPECT_EQ(2, scenario.events.size());
}

TEST(ScenarioEdit, EventsHaveNames) {
    Scenario scenario = threeActors();
    scenario.events[0].name = "brake";
    scenario.events[2].actor = 9;
    EXPECT_EQ("brake", eventName(scenario, 0));
    EXPECT_EQ("Lead_e1", eventName(scenario, 1));
    EXPECT_EQ("actor_e2", eventName(scenario, 2));
    EXPECT_EQ("event", eventName(scenario, 3));
}

TEST(ScenarioFields, PathsNameNumbers) {
    Scenario scenario = threeActors();
    ScenarioEvent& event = scenario.events[2];
    const std::pair<const char*, float*> cases[] = {
        {"actor.1.s", &scenario.actors[1].s},
        {"actor.02.lateral", &scenario.actors[2].lateral},
        {"event.2.target", &event.target},
        {"event.2.when.1.value", &event.when[1].value},
        {"event.2.syncat.lateral", &event.syncAt.lateral},
        {"event.2.masterat.s", &event.masterAt.s},
        {"event.2.masterat.lateral", nullptr},
        {"event.2.when.2.value", nullptr},
        {"event.2.decel", nullptr},
        {"actor.1.ahead", nullptr},
        {"actor.0.speed ", nullptr},
        {"actor.-1.s", nullptr},
        {"actor.18446744073709551617.s", nullptr},
        {"actor.0", nullptr},
        {".actor.0.s", nullptr},
        {"", nullptr},
    };
    for (const auto& [path, field] : cases) EXPECT_EQ(field, scenarioField(scenario, path)) << path;
    EXPECT_EQ(ScenarioParam::Unit::Speed, fieldUnit("event.0.target"));
    EXPECT_EQ(ScenarioParam::Unit::Speed, fieldUnit("speed"));
    EXPECT_EQ(ScenarioParam::Unit::Acceleration, fieldUnit("event.0.decel"));
    EXPECT_EQ(ScenarioParam::Unit::Number, fieldUnit("event.0.when.0.value"));
}

TEST(ScenarioFields, ParametersPlaceActorsFromTheEgoAndBrakeThem) {
    Scenario scenario = threeActors();
    scenario.actors[0].s = 100;
    scenario.actors[1].s = 130;
    scenario.actors[2].s = 90;
    scenario.actors[1].speed = 13.9f;
    scenario.actors[2].ego = true;  // the first one counts
    for (const float value : {40.f, 6.f, 0.05f}) scenario.params.emplace_back().value = value;
    scenario.events[2].duration = 5;
    scenario.bindings = {
        {"actor.1.ahead", 0}, {"actor.2.ahead", 0}, {"actor.0.ahead", 0}, {"event.1.decel", 1}, {"event.2.decel", 2}};
    applyParams(scenario);
    EXPECT_EQ(140, scenario.actors[1].s);
    EXPECT_EQ(60, scenario.actors[2].s);
    EXPECT_EQ(100, scenario.actors[0].s);
    EXPECT_NEAR(2.3167f, scenario.events[1].duration, 1e-4f);
    EXPECT_EQ(5, scenario.events[2].duration) << "so weak a braking is none";
}
