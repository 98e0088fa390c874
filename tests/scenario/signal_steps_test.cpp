/*
 * Checks how the signals of a junction become a flat list of named steps, each with a duration and
 * a state per road. The steps come from the program of the node if it is enabled and has groups,
 * else from its phases, and without those from one phase per approach. All of this needs a
 * junction whose control is set to signals. Most tests build a map, change one of these sources
 * and compare the steps as text; the others look at crossings of several nodes, whose corners can
 * share one cycle.
 */
#include "scenario/signal_steps.h"

#include <gtest/gtest.h>

#include <glm/geometric.hpp>
#include <set>

#include "geometry/traffic_lights.h"
#include "scenario/signal_templates.h"
#include "support/lane_geometry.h"
#include "support/maps.h"

namespace {

std::vector<SignalStep> steps(const Network& map) { return signalSteps(map, laneGeometry(map), map.nodes.front().id); }

// "phase0_green 25 GRR"
std::vector<std::string> textOf(const std::vector<SignalStep>& steps) {
    // The letter is picked by the numeric value of the state, so the string has to follow the
    // order of the enumeration. Durations are cut to whole seconds.
    std::vector<std::string> lines;
    for (const SignalStep& step : steps) {
        std::string line = step.name + " " + std::to_string(int(step.duration)) + " ";
        for (const auto& [road, state] : step.states) line += "R-GAFO"[int(state)];
        lines.push_back(line);
    }
    return lines;
}

Network signalledCrossing(int arms) {
    Network map = crossingMap(arms);
    map.nodes.front().control = JunctionControl::Signals;
    return map;
}

}  // namespace

TEST(SignalSteps, APhaseForEachApproachUnlessToldOtherwise) {
    Network map = signalledCrossing(3);
    EXPECT_EQ((std::vector<std::string>{"phase0_green 25 GRR", "phase0_yellow 3 ARR", "phase0_allred 2 RRR",
                                        "phase1_green 25 RGR", "phase1_yellow 3 RAR", "phase1_allred 2 RRR",
                                        "phase2_green 25 RRG", "phase2_yellow 3 RRA", "phase2_allred 2 RRR"}),
              textOf(steps(map)));
    // Green 20, yellow 0 and all red 1 for two of the three roads: a part without time yields no
    // step, so two steps are left of three.
    map.nodes.front().phases = {{{map.roads[0].id, map.roads[2].id}, 20, 0, 1}};
    EXPECT_EQ((std::vector<std::string>{"phase0_green 20 GRG", "phase0_allred 1 RRR"}), textOf(steps(map)));
}

// Else a side street that is drawn somewhere along the way would turn the outcome of scenarios.
TEST(SignalSteps, AStreetThatIsCutKeepsItsTurn) {
    for (int cut = 0; cut < 4; ++cut) {
        Network map = signalledCrossing(4);
        std::vector<uint32_t> served = map.roadsAt(map.nodes.front().id);
        uint32_t atNode = 0;
        map.splitRoad(served[cut], 30, nullptr, &atNode);
        ASSERT_EQ(map.nodes.front().id, map.road(atNode)->b);
        // The piece that now meets the node has a new id but must keep the place of the road it
        // was cut from.
        served[cut] = atNode;
        const std::vector<SignalStep> plan = steps(map);
        ASSERT_EQ(12, plan.size());
        // Each approach has three steps, green, yellow and all red, so step 3 * i is the green of
        // approach i, and nobody else may have green in it.
        for (int i = 0; i < 4; ++i)
            for (const auto& [road, state] : plan[3 * i].states) EXPECT_EQ(road == served[i], state == SignalState::Green);
    }
}

TEST(SignalSteps, NobodyWaitsInsideALargeCrossing) {
    Network map = dividedCrossingMap(16);
    const std::vector<SignalStep> own = steps(map);
    // Four phases of three steps. This corner runs through the whole common cycle but lists just
    // the one road that waits at it.
    ASSERT_EQ(own.size(), 12u) << "a phase for each way into the crossing";
    for (const SignalStep& step : own) {
        ASSERT_EQ(step.states.size(), 1u);
        EXPECT_EQ(map.road(step.states[0].first)->b, map.nodes.front().id);
        // The far end lies well outside the crossing, so this is a road from outside and not one
        // between two corners.
        EXPECT_GT(glm::distance(map.node(map.road(step.states[0].first)->a)->pos, map.nodes.front().pos), 100);
    }
    const uint32_t inside = map.roads[10].id;  // from the fourth corner to the first
    // Yellow and all red of 0 leave one step. Once a phase names the inner road it is listed here
    // as well, beside the one from outside, which stays red.
    map.nodes.front().phases = {{{inside}, 20, 0, 0}};
    EXPECT_EQ((std::vector<std::string>{"phase0_green 20 RG"}), textOf(steps(map))) << "but where its plan says so";
}

// Which roads wait at a light of each corner, and which of them the common cycle serves.
TEST(SignalSteps, WhoeverComesFromACornerOfAnotherCycleWaits) {
    const Network common = dividedCrossingMap(16);
    Network uncontrolled = common, programmed = common;
    const uint32_t first = common.nodes[0].id, second = common.nodes[1].id, between = common.roads[1].id;
    uncontrolled.nodes[0].control = JunctionControl::Priority;
    programmed.nodes[0].program = makeSignalProgram(common, laneGeometry(common), first, SignalTemplate::TwoPhases, 25);
    // In both variants the first corner is out of the common cycle, once for want of signals and
    // once for a program of its own. Traffic from there arrives at the second corner without
    // regard to the cycle, so the road between them gets a light and a phase.
    for (const Network& map : {uncontrolled, programmed}) {
        const std::vector<SignalStep> cycle = signalSteps(map, laneGeometry(map), second);
        ASSERT_EQ(12u, cycle.size()) << "three ways from outside, and the one from the first corner";
        EXPECT_EQ(2u, cycle[0].states.size());
        std::set<uint32_t> served;
        // Starts at 1 to leave out the first corner, and gathers the roads that get green at the
        // other three in some step.
        for (size_t corner = 1; corner < 4; ++corner)
            for (const SignalStep& step : signalSteps(map, laneGeometry(map), map.nodes[corner].id))
                for (const auto& [road, state] : step.states)
                    if (state == SignalState::Green) served.insert(road);
        EXPECT_EQ((std::set{between, common.roads[3].id, common.roads[6].id, common.roads[9].id}), served);
    }
    const std::vector<SignalStep> own = signalSteps(programmed, laneGeometry(programmed), first);
    EXPECT_EQ(2u, own.at(0).states.size()) << "whoever comes through the crossing waits there, too";
}

TEST(SignalSteps, StagesAreStepsWithPlainNamesOfTheirOwn) {
    Network map = signalledCrossing(4);
    SignalProgram& program = map.nodes.front().program;
    program.enabled = true;
    EXPECT_EQ(12u, steps(map).size()) << "a program without groups falls back on the phases";

    program = makeSignalProgram(map, laneGeometry(map), map.nodes.front().id, SignalTemplate::ProtectedTurns, 20);
    program.stages.resize(4);
    program.stages[0].name = "\"A\" & <b>";
    program.stages[1].name.clear();
    // A stage without time gives no step, and unnamed ones are numbered by the steps that remain:
    // the fourth stage becomes "stage2". Quotes, ampersands and angle brackets in names turn into
    // underscores. The first stage serves protected turns, which is why all the approaches show
    // red in it.
    program.stages[2].duration = 0;
    program.stages[3].name.clear();
    // The approaches show what their straight traffic sees.
    EXPECT_EQ((std::vector<std::string>{"_A_ _ _b_ 9 RRRR", "stage1 3 RRRR", "stage2 20 GRGR"}), textOf(steps(map)));

    // Names must differ between steps, so repeated ones get a number, starting with 2.
    for (SignalStage& stage : program.stages) stage.name = "All red";
    std::vector<std::string> names;
    for (const SignalStep& step : steps(map)) names.push_back(step.name);
    EXPECT_EQ((std::vector<std::string>{"All red", "All red 2", "All red 3"}), names);
}

TEST(SignalSteps, OnlyIntersectionsHaveSignals) {
    Network map = signalledCrossing(2);
    // Two arms are no intersection, even with the control set to signals; four arms without that
    // control have none either.
    EXPECT_FALSE(signalled(map, map.nodes.front().id));
    EXPECT_TRUE(steps(map).empty());
    map = crossingMap(4);
    EXPECT_FALSE(signalled(map, map.nodes.front().id));
    map.nodes.front().program = makeSignalProgram(map, laneGeometry(map), map.nodes.front().id, SignalTemplate::TwoPhases, 20);
    for (const JunctionControl control : {JunctionControl::Priority, JunctionControl::Roundabout}) {
        map.nodes.front().control = control;
        EXPECT_TRUE(steps(map).empty()) << "a program that is only kept for later stops nobody";
    }
    map.nodes.front().control = JunctionControl::Signals;
    EXPECT_EQ(6u, steps(map).size());
    // An unknown node counts as one without signals.
    EXPECT_FALSE(signalled(map, 999));
}
