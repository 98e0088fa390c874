// Scenarios that switch a junction's signals, while its plan and its roads are edited.

#include "editor/follow_signal_plans.h"

#include <gtest/gtest.h>

#include "editor/junction_control.h"
#include "editor/panels/windows/history.h"
#include "editor/snapshots.h"
#include "editor/undo.h"
#include "scenario/signal_templates.h"
#include "support/editor_screen.h"
#include "support/maps.h"
#include "support/press_widget.h"

namespace {

// The first road comes from the west, the others follow clockwise.
struct SwitchedSignals : testing::Test {
    SwitchedSignals() {
        junction().control = JunctionControl::Signals;
        use(SignalTemplate::TwoPhases);
    }

    static Network startMap() {
        Network map = crossingMap();
        Scenario& scenario = map.scenarios.emplace_back();
        scenario.actors.emplace_back();
        for (int i = 0; i < 4; ++i) {
            ScenarioEvent& event = scenario.events.emplace_back();
            event.action = ScenarioEvent::Action::SetSignal;
            event.node = map.nodes.front().id;
        }
        return map;
    }
    Node& junction() { return editor.network.nodes.front(); }
    std::vector<SignalStage>& stages() { return junction().program.stages; }
    void change(const std::function<void(Node&)>& change) {
        edit(editor, [&](Network& map) { change(map.nodes.front()); });
        screen.frame();
    }
    void use(SignalTemplate kind) {
        change([&](Node& node) { node.program = makeSignalProgram(editor.network, editor.geoCache, node.id, kind, 25); });
    }
    void name(std::vector<int> steps) {
        for (size_t i = 0; i < steps.size(); ++i) editor.network.scenarios[0].events[i].step = steps[i];
        screen.frame();
    }
    // What the roads see at the steps that the events name, "GRGR".
    std::vector<std::string> shown() {
        const std::vector<SignalStep> steps = signalSteps(editor.network, editor.geoCache, junction().id);
        std::vector<std::string> lights;
        for (const ScenarioEvent& event : editor.network.scenarios[0].events) {
            std::string& line = lights.emplace_back();
            for (const auto& [road, state] : steps.at(event.step).states) line += "R-GA"[int(state)];
        }
        return lights;
    }

    EditorScreen screen{startMap()};
    Editor& editor = screen.editor;
};

using Lights = std::vector<std::string>;

}  // namespace

TEST_F(SwitchedSignals, StagesThatAreMovedCopiedAndDeletedAreFollowed) {
    name({0, 1, 3, 4});
    const Lights before{"GRGR", "ARAR", "RGRG", "RARA"};
    ASSERT_EQ(before, shown());
    change([](Node& node) { std::swap(node.program.stages[2], node.program.stages[3]); });
    EXPECT_EQ(before, shown());
    change([](Node& node) { node.program.stages.insert(node.program.stages.begin(), node.program.stages[2]); });
    EXPECT_EQ(before, shown());
    change([](Node& node) { node.program.stages.erase(node.program.stages.begin() + 4); });
    EXPECT_EQ(before, shown());
}

TEST_F(SwitchedSignals, AStageWithoutTimeIsPassedOver) {
    name({1, 3, 4, 5});
    change([](Node& node) { node.program.stages[1].duration = 0; });
    EXPECT_EQ((Lights{"RRRR", "RGRG", "RARA", "RRRR"}), shown());
    change([](Node& node) { node.program.stages[1].duration = 3; });
    EXPECT_EQ((Lights{"RRRR", "RGRG", "RARA", "RRRR"}), shown());

    input::button(0, true);  // a field is dragged to 0 and back
    screen.frame();
    for (const float time : {0.f, 20.f}) change([&](Node& node) { node.program.stages[3].duration = time; });
    input::button(0, false);
    screen.frame();
    EXPECT_EQ("RGRG", shown()[1]);
}

TEST_F(SwitchedSignals, ThePressThatLeavesAFieldFindsThemRight) {
    name({3, 3, 3, 3});
    input::button(0, true);
    screen.frame();
    change([](Node& node) { node.program.stages[1].duration = 0; });
    EXPECT_EQ(3, editor.network.scenarios[0].events[0].step);
    input::button(0, false);
    input::button(0, true);
    screen.frame();
    screen.frame();
    EXPECT_EQ(2, editor.network.scenarios[0].events[0].step);
    input::button(0, false);
    screen.frame();
}

TEST_F(SwitchedSignals, AnotherPlanHasAStepThatDoesTheSame) {
    const auto phases = [&](std::vector<std::vector<int>> served) {
        change([&](Node& node) {
            node.program.enabled = false;
            node.phases.clear();
            for (const std::vector<int>& roads : served) {
                SignalPhase& phase = node.phases.emplace_back();
                for (const int road : roads) phase.roads.push_back(editor.network.roads[road].id);
            }
        });
    };
    name({0, 1, 3, 4});
    const Lights before = shown();
    phases({{1, 3}, {0, 2}});
    EXPECT_EQ(before, shown());
    phases({{0, 2}, {1, 3}});
    EXPECT_EQ(before, shown());
    use(SignalTemplate::PedestrianPhase);
    EXPECT_EQ(before, shown());
    use(SignalTemplate::ProtectedTurns);
    EXPECT_EQ(before, shown());
    use(SignalTemplate::OneApproach);
    for (const auto& [lights, was] : {std::pair{shown()[0], before[0]}, {shown()[2], before[2]}}) {
        ASSERT_NE(std::string::npos, lights.find('G'));
        EXPECT_EQ('G', was[lights.find('G')]);
    }
}

TEST_F(SwitchedSignals, RoadsAndControlMayChangeMeanwhile) {
    change([](Node& node) { node.program = {}; });  // a phase for each approach
    name({3, 6, 9, 10});
    ASSERT_EQ((Lights{"RGRR", "RRGR", "RRRG", "RRRA"}), shown());
    const uint32_t node = junction().id;
    controlJunctions(editor, {node}, JunctionControl::Priority);
    screen.frame();
    edit(editor, [](Network& map) { map.removeRoad(map.roads[0].id, true); });
    screen.frame();
    controlJunctions(editor, {node}, JunctionControl::Signals);
    screen.frame();
    EXPECT_EQ((Lights{"GRR", "RGR", "RRG", "RRA"}), shown());
    for (int i = 0; i < 3; ++i) {
        editor.undo();
        screen.frame();
    }
    EXPECT_EQ((Lights{"RGRR", "RRGR", "RRRG", "RRRA"}), shown());
}

TEST_F(SwitchedSignals, AStreetThatIsCutMeanwhileKeepsItsTurn) {
    change([](Node& node) { node.program = {}; });
    name({0, 3, 6, 9});
    const uint32_t node = junction().id;
    controlJunctions(editor, {node}, JunctionControl::Priority);
    edit(editor, [](Network& map) { map.splitRoad(map.roads[1].id, 40); });
    controlJunctions(editor, {node}, JunctionControl::Signals);
    screen.frame();
    EXPECT_EQ((Lights{"GRRR", "RGRR", "RRGR", "RRRG"}), shown());
}

TEST_F(SwitchedSignals, ASnapshotComesBackWithTheStepsThatItsScenariosNamed) {
    name({0, 1, 3, 4});
    const Lights before = shown();
    takeSnapshot(editor, "before");
    change([](Node& node) { std::swap(node.program.stages[0], node.program.stages[3]); });
    editor.historyWindow->open = true;
    screen.frame();
    pressWidget("History and snapshots", {0, "restore"});
    for (int i = 0; i < 3; ++i) screen.frame();
    ASSERT_EQ(0, editor.network.scenarios[0].events[0].step);
    EXPECT_EQ(before, shown());
}
