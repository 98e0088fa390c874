#pragma once
// Runs a junction's signal program for its preview in the junction editor: which stage shows, for how long, and which actuated
// stages wait for their turn. Scenarios give every stage its fixed time (signal_steps.h).

#include <vector>

#include "model/signal_program.h"

float cycleLength(const SignalProgram& program);            // s, with every stage at its fixed time
float cycleLength(const std::vector<SignalPhase>& phases);  // of the simple plan
SignalState stateOf(const SignalStage& stage, int group);   // Red where the stage says nothing

// It keeps no program: every call gets the one that it was reset with. After a change of the program it is reset again.
struct SignalController {
    int stage = 0;
    double elapsed = 0;        // s in the stage
    double sinceCall = 0;      // s since a detector last called the running stage
    double clock = 0;          // s since the reset
    std::vector<bool> called;  // per stage: an actuated one that waits to run
    int lastGreen = -1;        // the stage that showed green last

    void reset(const SignalProgram& program);
    void step(const SignalProgram& program, double dt, const std::vector<bool>& detectorOn);
    SignalState state(const SignalProgram& program, int group) const;
    double stageLeft(const SignalProgram& program) const;  // s

private:
    void enter(const SignalProgram& program, int next);
    void noteCalls(const SignalProgram& program, const std::vector<bool>& detectorOn);
    double stageEnd(const SignalProgram& program) const;
    bool skips(const SignalProgram& program, int i) const;
    int nextStage(const SignalProgram& program) const;
    bool restsInGreen(const SignalProgram& program, int next) const;
};
