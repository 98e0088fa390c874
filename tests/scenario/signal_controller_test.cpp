/*
 * Runs small hand-made programs through the controller and checks which stage it is in, and for
 * how long. The tests first call `reset` with a program and then `step` with a time span and the
 * state of each detector. The program is handed over on each call, so a test can change it under a
 * running controller. `log` turns such a run into a short text, which makes whole sequences of
 * stages comparable in one line.
 */
#include "scenario/signal_controller.h"

#include <gtest/gtest.h>

#include <string>

namespace {

constexpr SignalState R = SignalState::Red, G = SignalState::Green, A = SignalState::Amber;

SignalStage stage(float duration, std::vector<SignalState> states) {
    SignalStage stage;
    stage.duration = duration;
    stage.states = std::move(states);
    return stage;
}

// A main and a side road: green 25, amber 3 and all red 2 each.
SignalProgram twoPhases() {
    SignalProgram program;
    program.enabled = true;
    program.groups.resize(2);
    program.stages = {stage(25, {G, R}), stage(3, {A, R}), stage(2, {R, R}),
                      stage(25, {R, G}), stage(3, {R, A}), stage(2, {R, R})};
    return program;
}

// Only stage 3 waits for a call; the amber and all red after it run by their time. Its detector
// list holds an index into `program.detectors`, hence the one entry added there.
SignalProgram actuatedSideRoad() {
    SignalProgram program = twoPhases();
    SignalStage& side = program.stages[3];
    side.actuated = true;
    side.minGreen = 6;
    side.maxGreen = 30;
    side.gap = 3;
    side.detectors = {0};
    program.detectors.resize(1);
    return program;
}

// The stages that run within a time, with the whole seconds each lasts: "0:25 1:3". The detector is on from `on` to `off`.
std::string log(const SignalProgram& program, int seconds, float on = -1, float off = -1) {
    constexpr int kSteps = 16;  // per second; exact in binary
    SignalController controller;
    controller.reset(program);
    std::string text;
    int stage = controller.stage, since = 0;
    // Adds half a second's steps before dividing, so times are rounded to the nearest second: a
    // stage that lasts a single step gives (1 + 8) / 16 = 0.
    const auto note = [&](int now) {
        text += (text.empty() ? "" : " ") + std::to_string(stage) + ":" + std::to_string((now - since + kSteps / 2) / kSteps);
        since = now;
    };
    for (int i = 0; i < seconds * kSteps; ++i) {
        const float t = float(i) / kSteps;
        // The detector is on from `on` up to but not including `off`; with both at -1 it never is.
        controller.step(program, 1.0 / kSteps, {t >= on && t < off});
        if (controller.stage == stage) continue;
        // The change is seen after step `i`, hence `i + 1`. A stage that is entered and left
        // within one step does not show up in the text.
        note(i + 1);
        stage = controller.stage;
    }
    // Closes the stage still running, so that the times add up to `seconds` but for rounding.
    note(seconds * kSteps);
    return text;
}

}  // namespace

TEST(SignalController, TheOffsetSaysWhereInTheCycleItStarts) {
    // The offset is taken modulo the cycle of 60 s. 31 is 1 s past the first 30 s, so stage 3; -5
    // becomes 55, where stage 4 begins; 599 becomes 59, 1 s into stage 5.
    const struct {
        float offset;
        int stage;
        double elapsed;
    } cases[] = {{0, 0, 0}, {60, 0, 0}, {31, 3, 1}, {-5, 4, 0}, {599, 5, 1}};
    for (const auto& c : cases) {
        SignalProgram program = twoPhases();
        program.offset = c.offset;
        SignalController controller;
        controller.reset(program);
        EXPECT_EQ(c.stage, controller.stage) << c.offset;
        EXPECT_DOUBLE_EQ(c.elapsed, controller.elapsed) << c.offset;
        EXPECT_EQ(0, controller.clock);
    }
}

TEST(SignalController, ASideRoadRunsWhenCalled) {
    // A call at 40 ends the main green at once, and after 5 s of amber and all red the side road
    // starts at 45. With the last vehicle at 58 it ends at 58 + 3 = 61, after 16 s; with vehicles
    // until 76 it is cut off at 45 + 30 = 75. A call at 5 is remembered until 25.
    const struct {
        float on, off;
        const char* stages;
    } cases[] = {
        {-1, -1, "0:100"},                          // the main road rests in green
        {40, 41, "0:40 1:3 2:2 3:6 4:3 5:2 0:44"},  // the least green
        {26, 27, "0:26 1:3 2:2 3:6 4:3 5:2 0:58"},
        {5, 6, "0:25 1:3 2:2 3:6 4:3 5:2 0:59"},     // the main green lasts its time first
        {40, 58, "0:40 1:3 2:2 3:16 4:3 5:2 0:34"},  // 3 s after the last vehicle
        {40, 76, "0:40 1:3 2:2 3:30 4:3 5:2 0:20"},  // the most green
    };
    for (const auto& c : cases) EXPECT_EQ(c.stages, log(actuatedSideRoad(), 100, c.on, c.off)) << "called from " << c.on;
}

TEST(SignalController, OddProgramsStillRun) {
    SignalProgram program = actuatedSideRoad();
    program.stages[3].maxGreen = 4;
    EXPECT_EQ("0:40 1:3 2:2 3:4 4:3 5:2 0:6", log(program, 60, 40, 41)) << "the maximum wins over the minimum";

    program = twoPhases();
    // Stage 1 is seen for one step and logged as 0 s, while stage 2 is passed within a step and
    // missing from the log.
    program.stages[1].duration = program.stages[2].duration = 0;
    EXPECT_EQ("0:25 1:0 3:25 4:3 5:2 0:5", log(program, 60));

    program.stages = {stage(5, {G}), stage(3, {A}), stage(2, {R})};
    EXPECT_EQ("0:60", log(program, 60)) << "a single green has nothing to wait for";

    // No stage here takes time, so a step of 1000 s must not go round the cycle until the time is
    // used up.
    program.stages = {stage(0, {R}), stage(-1, {A})};
    SignalController controller;
    controller.reset(program);
    controller.step(program, 1000, {});
    EXPECT_EQ(0, controller.stageLeft(program));
}

TEST(SignalController, WhatDoesNotExistIsHarmless) {
    SignalProgram program = actuatedSideRoad();
    // Neither index exists, so the stage is never called, although detector 0 is on all the time.
    program.stages[3].detectors = {-1, 7};
    EXPECT_EQ("0:60", log(program, 60, 0, 60));

    SignalController controller;
    controller.reset(program);
    EXPECT_EQ(R, controller.state(program, 9));
    // As if the program had been shortened while stage 5 was running: the state reads as off until
    // the next step goes back to stage 0. A group that does not exist, as above, reads as red.
    controller.stage = 5;
    program.stages.resize(2);
    EXPECT_EQ(SignalState::Off, controller.state(program, 0));
    controller.step(program, 1, {true});
    EXPECT_EQ(0, controller.stage);
    program.stages.clear();
    controller.reset(program);
    controller.step(program, 1, {});
    EXPECT_EQ(0, controller.stageLeft(program));
}
