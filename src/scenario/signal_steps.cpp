#include "scenario/signal_steps.h"

#include <algorithm>
#include <set>

#include "geometry/traffic_lights.h"
#include "scenario/signal_controller.h"
#include "scenario/signal_templates.h"

namespace {

struct Head {
    uint32_t road;
    int group;
};

// An approach shows one state: that of the group which releases its straight traffic, else of the first that releases any.
std::vector<Head> headsOf(const SignalProgram& program, const std::vector<RoadEnd>& ends, const std::vector<LaneMove>& moves) {
    std::vector<Head> heads;
    for (const RoadEnd& end : ends) {
        int chosen = -1;
        bool straight = false;
        for (const LaneMove& move : moves) {
            if (move.fromRoad != end.road || move.fromEnd != end.end) continue;
            if (straight || (chosen >= 0 && move.kind != kTurnStraight)) continue;
            const auto group = std::find_if(program.groups.begin(), program.groups.end(),
                                            [&](const SignalGroup& g) { return groupControlsMove(g, move); });
            if (group == program.groups.end()) continue;
            chosen = int(group - program.groups.begin());
            straight = move.kind == kTurnStraight;
        }
        if (chosen >= 0) heads.push_back({end.road, chosen});
    }
    return heads;
}

std::vector<SignalStep> programSteps(const SignalProgram& program, const std::vector<Head>& heads) {
    std::vector<SignalStep> steps;
    std::vector<std::string> names;
    for (const SignalStage& stage : program.stages) {
        if (!(stage.duration > 0)) continue;
        names.push_back(stage.name);
        SignalStep& step = steps.emplace_back();
        step.duration = stage.duration;
        for (const Head& head : heads) step.states.push_back({head.road, stateOf(stage, head.group)});
    }
    names = signalStepNames(std::move(names));
    for (size_t i = 0; i < steps.size(); ++i) steps[i].name = names[i];
    return steps;
}

std::vector<SignalStep> phaseSteps(const Network& map, const GeoCache& geo, const Node& node) {
    std::vector<uint32_t> approaches;
    for (const uint32_t road : map.roadsAt(node.id))
        if (hasTrafficLight(map, geo, node, road)) approaches.push_back(road);
    const std::vector<SignalPhase> phases = signalPhases(map, geo, node);

    std::vector<SignalStep> steps;
    for (size_t i = 0; i < phases.size(); ++i) {
        const struct {
            const char* name;
            float duration;
            SignalState released;
        } parts[] = {{"green", phases[i].green, SignalState::Green},
                     {"yellow", phases[i].yellow, SignalState::Amber},
                     {"allred", phases[i].allRed, SignalState::Red}};
        for (const auto& part : parts) {
            if (!(part.duration > 0)) continue;
            SignalStep step{"phase" + std::to_string(i) + "_" + part.name, part.duration, {}};
            for (const uint32_t road : approaches) {
                const bool served = std::count(phases[i].roads.begin(), phases[i].roads.end(), road) > 0;
                step.states.push_back({road, served ? part.released : SignalState::Red});
            }
            steps.push_back(std::move(step));
        }
    }
    return steps;
}

}  // namespace

std::vector<std::string> signalStepNames(std::vector<std::string> stages) {
    const auto special = [](char c) { return c == '"' || c == '&' || c == '<' || c == '>'; };
    std::set<std::string> taken;
    for (size_t i = 0; i < stages.size(); ++i) {
        std::string& name = stages[i];
        std::replace_if(name.begin(), name.end(), special, '_');
        if (name.empty()) name = "stage" + std::to_string(i);
        const std::string base = name;
        for (int n = 2; !taken.insert(name).second; ++n) name = base + " " + std::to_string(n);
    }
    return stages;
}

std::vector<SignalStep> signalSteps(const Network& map, const GeoCache& geo, uint32_t id) {
    if (!signalled(map, id)) return {};
    const Node& node = *map.node(id);
    if (!runsProgram(node)) return phaseSteps(map, geo, node);
    const std::vector<RoadEnd> ends = roadEnds(map, geo, id);
    return programSteps(node.program, headsOf(node.program, ends, nodeMoves(map, geo, node, ends)));
}
