#include "scenario/signal_controller.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double kNeverCalled = 1e9;  // s

bool showsGreen(const SignalStage& stage) {
    return std::any_of(stage.states.begin(), stage.states.end(),
                       [](SignalState state) { return state == SignalState::Green || state == SignalState::FlashingAmber; });
}

}  // namespace

float cycleLength(const SignalProgram& program) {
    float cycle = 0;
    for (const SignalStage& stage : program.stages) cycle += std::max(0.f, stage.duration);
    return cycle;
}

float cycleLength(const std::vector<SignalPhase>& phases) {
    float cycle = 0;
    for (const SignalPhase& phase : phases) cycle += phase.green + phase.yellow + phase.allRed;
    return cycle;
}

SignalState stateOf(const SignalStage& stage, int group) {
    return group >= 0 && group < int(stage.states.size()) ? stage.states[group] : SignalState::Red;
}

void SignalController::reset(const SignalProgram& program) {
    *this = {};
    called.assign(program.stages.size(), false);
    if (program.stages.empty()) return;
    enter(program, 0);
    const double cycle = cycleLength(program);
    if (cycle > 0) {
        const double into = std::fmod(double(program.offset), cycle);
        step(program, into < 0 ? into + cycle : into, {});
    }
    clock = 0;
}

void SignalController::enter(const SignalProgram& program, int next) {
    stage = next;
    elapsed = 0;
    sinceCall = kNeverCalled;
    if (program.stages[next].actuated) called[next] = false;
    if (showsGreen(program.stages[next])) lastGreen = next;
}

// A call extends the running stage and books any other.
void SignalController::noteCalls(const SignalProgram& program, const std::vector<bool>& detectorOn) {
    for (size_t i = 0; i < program.stages.size(); ++i)
        for (const int detector : program.stages[i].detectors) {
            if (detector < 0 || detector >= int(detectorOn.size()) || !detectorOn[detector]) continue;
            if (int(i) == stage)
                sinceCall = 0;
            else
                called[i] = true;
        }
}

double SignalController::stageEnd(const SignalProgram& program) const {
    const SignalStage& now = program.stages[stage];
    if (!now.actuated) return std::max(0.f, now.duration);
    const double gapOut = elapsed + std::max(0.0, now.gap - sinceCall);
    return std::min(std::max(gapOut, double(now.minGreen)), double(now.maxGreen));
}

// The amber and all-red stages after an actuated green are passed over with it.
bool SignalController::skips(const SignalProgram& program, int i) const {
    const std::vector<SignalStage>& stages = program.stages;
    if (stages[i].actuated) return !called[i];
    if (showsGreen(stages[i])) return false;
    const int count = int(stages.size());
    for (int back = 1; back < count; ++back) {
        const int green = (i + count - back) % count;
        if (stages[green].actuated) return !called[green] && green != lastGreen;
        if (showsGreen(stages[green])) return false;
    }
    return false;
}

int SignalController::nextStage(const SignalProgram& program) const {
    const int count = int(program.stages.size());
    for (int ahead = 1; ahead <= count; ++ahead)
        if (const int i = (stage + ahead) % count; !skips(program, i)) return i;
    return (stage + 1) % count;
}

// A fixed green that only itself would follow goes on until something calls.
bool SignalController::restsInGreen(const SignalProgram& program, int next) const {
    const std::vector<SignalStage>& stages = program.stages;
    if (stages[stage].actuated || !showsGreen(stages[stage])) return false;
    const int count = int(stages.size());
    for (int ahead = 0; ahead < count; ++ahead)
        if (const int i = (next + ahead) % count; showsGreen(stages[i]) && !skips(program, i)) return i == stage;
    return false;
}

void SignalController::step(const SignalProgram& program, double dt, const std::vector<bool>& detectorOn) {
    const int count = int(program.stages.size());
    if (count == 0) return;
    if (stage < 0 || stage >= count) reset(program);
    if (int(called.size()) != count) called.assign(count, false);
    clock += dt;
    noteCalls(program, detectorOn);

    const int mostStages = 4 * count + 4;  // a program in which no stage lasts any time must not hold the caller
    for (int entered = 0; dt > 0 && entered < mostStages; ++entered) {
        const double end = stageEnd(program);
        if (elapsed + dt < end) {
            elapsed += dt;
            sinceCall += dt;
            return;
        }
        const double rest = std::max(0.0, end - elapsed);
        sinceCall += rest;
        elapsed = end;
        dt -= rest;
        const int next = nextStage(program);
        if (restsInGreen(program, next)) {
            elapsed += dt;
            sinceCall += dt;
            return;
        }
        enter(program, next);
    }
}

SignalState SignalController::state(const SignalProgram& program, int group) const {
    if (stage < 0 || stage >= int(program.stages.size())) return SignalState::Off;
    return stateOf(program.stages[stage], group);
}

double SignalController::stageLeft(const SignalProgram& program) const {
    if (stage < 0 || stage >= int(program.stages.size())) return 0;
    return std::max(0.0, stageEnd(program) - elapsed);
}
