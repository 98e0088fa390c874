#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "model/sign_catalogue.h"
#include "scenario/signal_steps.h"
#include "scenario/signal_templates.h"
#include "support/geometry_checks.h"
#include "support/maps.h"
#include "support/odr_document.h"

namespace {

Network signalledCrossing(int arms = 4) {
    Network map = crossingMap(arms);
    map.nodes[0].control = JunctionControl::Signals;
    return map;
}

std::string states(const OdrSignalPlan::Step& step) {
    std::string text;
    for (const std::string& state : step.states) text += (text.empty() ? "" : " ") + state;
    return text;
}

void expectLinkedControllers(const OdrDocument& document, int count) {
    EXPECT_EQ(document.count("/OpenDRIVE/controller"), count);
    EXPECT_EQ(document.values("//junction/controller/@id"), document.values("/OpenDRIVE/controller/@id"));
    for (const std::string& signal : document.values("//control/@signalId"))
        EXPECT_EQ(document.count("//signal[@dynamic='yes'][@id='" + signal + "']"), 1) << "signal " << signal;
}

}  // namespace

TEST(OdrControllers, WithoutPhasesApproachesGoOneAfterTheOther) {
    const OdrDocument document(signalledCrossing(3));
    expectLinkedControllers(document, 3);
    ASSERT_EQ(document.stats.plans.size(), 1);
    const OdrSignalPlan& plan = document.stats.plans[0];
    ASSERT_EQ(plan.steps.size(), 9);
    EXPECT_EQ(plan.steps[3].name, "phase1_green");
    EXPECT_EQ(plan.steps[3].duration, 25);
    EXPECT_EQ(states(plan.steps[3]), "red green red");
    EXPECT_EQ(states(plan.steps[4]), "red yellow red");
    EXPECT_EQ(states(plan.steps[5]), "red red red");
}

TEST(OdrControllers, PhasesReleaseTheirRoadsTogether) {
    Network map = signalledCrossing();
    const uint32_t west = map.roads[0].id, east = map.roads[2].id;
    map.nodes[0].phases = {{{9999}, 10, 3, 2}, {{west, east}, 20, 3, 0}};
    const OdrDocument document(map);
    expectLinkedControllers(document, 1);
    const std::string junction = document.values("/OpenDRIVE/junction/@id").at(0);
    EXPECT_EQ(document.values("/OpenDRIVE/controller/@name"), std::vector<std::string>{"junction " + junction + " phase 1"});
    const OdrSignalPlan& plan = document.stats.plans.at(0);
    ASSERT_EQ(plan.steps.size(), 5) << "no step for an all-red time of 0";
    EXPECT_EQ(states(plan.steps[3]), "green red green red");
}

TEST(OdrControllers, ProgramsAreRecordedInFull) {
    Network map = signalledCrossing();
    Node& node = map.nodes[0];
    node.program.enabled = true;
    node.program.offset = 7;
    using Kind = SignalGroup::Kind;
    node.program.groups = {{"A & B", Kind::Vehicles, {map.roads[0].id, map.roads[2].id}, 0},
                           {"nobody", Kind::Vehicles, {9999}, 0},
                           {"walk", Kind::Pedestrians, {map.roads[1].id}, 0}};
    SignalStage go, rest;
    go.duration = 20;
    go.states = {SignalState::Green, SignalState::Red, SignalState::Red};
    rest.duration = 5;
    rest.states = {SignalState::RedAmber};  // shorter than the list of groups
    rest.actuated = true;
    rest.detectors = {0};
    node.program.stages = {go, rest};
    SignalDetector loop, elsewhere;
    loop.road = map.roads[0].id;
    loop.distance = 4000;
    elsewhere.road = 9999;
    node.program.detectors = {loop, elsewhere};

    const OdrDocument document(map);
    expectLinkedControllers(document, 2);
    const OdrSignalPlan& plan = document.stats.plans.at(0);
    EXPECT_EQ(plan.offset, 7);
    EXPECT_EQ(plan.lamps, (std::vector<int>{3, 3, 2, 2}));
    EXPECT_EQ(states(plan.steps.at(1)), "red;yellow red;yellow red red");
    EXPECT_EQ(plan.roadSignals.size(), 2);

    const pugi::xml_node program = document.all("//junction/userData[@code='korvantis:signalProgram']/program").at(0);
    EXPECT_STREQ(program.attribute("cycle").value(), "25");
    EXPECT_EQ(document.values("//program/group/@controller"), (std::vector<std::string>{"1", "-1", "2"}));
    EXPECT_EQ(document.values("//program/group/@name").at(0), "A & B");
    EXPECT_EQ(document.values("//program/detector/@s"), std::vector<std::string>{"0"}) << "further away than the road is long";
    EXPECT_EQ(document.count("//program/stage[@actuated='true']/call"), 1);
}

// As after an import, which brings the lights in as signs.
TEST(OdrControllers, AProgramsLightsReplaceTheMapsOwn) {
    Network map = signalledCrossing();
    const std::vector<uint32_t> roads = map.roadsAt(map.nodes[0].id);
    const auto light = [&](uint32_t road, float s, int facing) {
        map.signs.push_back({.id = map.nextId++, .road = road, .s = s, .facing = facing, .kind = signIndex("traffic_light")});
    };
    for (const uint32_t road : roads) light(road, 88, 1);
    light(roads[0], 30, 1);  // of a crossing for pedestrians
    light(roads[1], 88, -1);
    const SignalTemplate templates[] = {SignalTemplate::TwoPhases, SignalTemplate::ProtectedTurns};
    for (const int groups : {0, 1, 2}) {  // for each approach
        if (groups) map.nodes[0].program = makeSignalProgram(map, builtFrom(map), map.nodes[0].id, templates[groups - 1], 25);
        const OdrDocument document(map);
        EXPECT_EQ(document.count("//signal[@dynamic='yes']"), std::max(groups, 1) * 4 + 2);
        EXPECT_EQ(document.count("//control"), std::max(groups, 1) * 4);
    }
}

// Scenarios see one light for an approach, and their exports wait for it.
TEST(OdrControllers, TheLightOfAnApproachShowsWhatScenariosSee) {
    Network map = signalledCrossing(3);  // where two of the three have no way straight on
    const GeoCache geo = builtFrom(map);
    map.nodes[0].program = makeSignalProgram(map, geo, map.nodes[0].id, SignalTemplate::ProtectedTurns, 25);
    const OdrDocument document(map);
    const OdrSignalPlan& plan = document.stats.plans.at(0);
    const std::vector<SignalStep> steps = signalSteps(map, geo, map.nodes[0].id);
    ASSERT_EQ(plan.steps.size(), steps.size());
    ASSERT_EQ(plan.roadSignals.size(), 3);
    for (const auto& [road, signal] : plan.roadSignals) {
        const size_t place = std::find(plan.signals.begin(), plan.signals.end(), signal) - plan.signals.begin();
        for (size_t i = 0; i < steps.size(); ++i)
            for (const auto& [approach, state] : steps[i].states)
                if (approach == road) {
                    EXPECT_EQ(plan.steps[i].states.at(place) == "green", state == SignalState::Green) << road;
                }
    }
}

TEST(OdrControllers, AProgramWithoutStagesFallsBackToPhases) {
    Network map = signalledCrossing();
    map.nodes[0].program.enabled = true;
    map.nodes[0].program.groups.emplace_back();
    const OdrDocument document(map);
    expectLinkedControllers(document, 4);
    EXPECT_EQ(document.count("//junction/userData"), 0);
}

TEST(OdrControllers, ALargeCrossingHasOneLightForEachWayIntoIt) {
    const OdrDocument document(dividedCrossingMap(16));
    expectLinkedControllers(document, 4);
    for (const pugi::xml_node& light : document.all("//signal[@dynamic='yes']"))
        EXPECT_GT(light.parent().parent().attribute("length").as_double(), 100) << "not inside the crossing";
    ASSERT_EQ(document.stats.plans.size(), 4);
    std::map<std::string, int> greens;
    for (const OdrSignalPlan& plan : document.stats.plans)
        for (const OdrSignalPlan::Step& step : plan.steps) greens[step.name] += states(step) == "green";
    for (const int phase : {0, 1, 2, 3})
        EXPECT_EQ(greens["phase" + std::to_string(phase) + "_green"], 1) << "never two ways that cross";
}
