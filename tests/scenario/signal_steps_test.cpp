#include "scenario/signal_steps.h"

#include <gtest/gtest.h>

#include <glm/geometric.hpp>

#include "scenario/signal_templates.h"
#include "support/lane_geometry.h"
#include "support/maps.h"

namespace {

std::vector<SignalStep> steps(const Network& map) { return signalSteps(map, laneGeometry(map), map.nodes.front().id); }

// "phase0_green 25 GRR"
std::vector<std::string> textOf(const std::vector<SignalStep>& steps) {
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
    map.nodes.front().phases = {{{map.roads[0].id, map.roads[2].id}, 20, 0, 1}};
    EXPECT_EQ((std::vector<std::string>{"phase0_green 20 GRG", "phase0_allred 1 RRR"}), textOf(steps(map)));
}

TEST(SignalSteps, NobodyWaitsInsideALargeCrossing) {
    Network map = dividedCrossingMap(16);
    const std::vector<SignalStep> own = steps(map);
    ASSERT_EQ(own.size(), 12u) << "a phase for each way into the crossing";
    for (const SignalStep& step : own) {
        ASSERT_EQ(step.states.size(), 1u);
        EXPECT_EQ(map.road(step.states[0].first)->b, map.nodes.front().id);
        EXPECT_GT(glm::distance(map.node(map.road(step.states[0].first)->a)->pos, map.nodes.front().pos), 100);
    }
    const uint32_t inside = map.roads[10].id;  // from the fourth corner to the first
    map.nodes.front().phases = {{{inside}, 20, 0, 0}};
    EXPECT_EQ((std::vector<std::string>{"phase0_green 20 RG"}), textOf(steps(map))) << "but where its plan says so";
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
    program.stages[2].duration = 0;
    program.stages[3].name.clear();
    // The approaches show what their straight traffic sees.
    EXPECT_EQ((std::vector<std::string>{"_A_ _ _b_ 9 RRRR", "stage1 3 RRRR", "stage2 20 GRGR"}), textOf(steps(map)));

    for (SignalStage& stage : program.stages) stage.name = "All red";
    std::vector<std::string> names;
    for (const SignalStep& step : steps(map)) names.push_back(step.name);
    EXPECT_EQ((std::vector<std::string>{"All red", "All red 2", "All red 3"}), names);
}

TEST(SignalSteps, OnlyIntersectionsHaveSignals) {
    Network map = signalledCrossing(2);
    EXPECT_FALSE(signalled(map, map.nodes.front().id));
    EXPECT_TRUE(steps(map).empty());
    map = crossingMap(4);
    EXPECT_FALSE(signalled(map, map.nodes.front().id));
    map.nodes.front().program.enabled = true;
    EXPECT_TRUE(signalled(map, map.nodes.front().id));
    EXPECT_FALSE(signalled(map, 999));
}
