#include "scenario/signal_steps.h"

#include <algorithm>
#include <set>

#include "geometry/traffic_lights.h"
#include "scenario/signal_controller.h"
#include "scenario/signal_templates.h"

namespace {

std::vector<SignalStep> programSteps(const Network& map, const GeoCache& geo, const Node& node) {
    const std::map<uint32_t, int> groups = approachGroups(map, geo, node);
    const std::vector<uint32_t> roads = map.roadsAt(node.id);
    std::vector<SignalStep> steps;
    std::vector<std::string> names;
    for (const SignalStage& stage : node.program.stages) {
        if (!(stage.duration > 0)) continue;
        names.push_back(stage.name);
        SignalStep& step = steps.emplace_back();
        step.duration = stage.duration;
        for (const uint32_t road : roads)
            if (const auto group = groups.find(road); group != groups.end())
                step.states.push_back({road, stateOf(stage, group->second)});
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

// That which releases its straight traffic, else the first that releases any.
std::map<uint32_t, int> approachGroups(const Network& map, const GeoCache& geo, const Node& node) {
    const std::vector<SignalGroup>& groups = node.program.groups;
    std::map<uint32_t, int> chosen;
    std::set<uint32_t> straight;
    for (const LaneMove& move : nodeMoves(map, geo, node.id)) {
        if (straight.contains(move.fromRoad) || (chosen.contains(move.fromRoad) && move.kind != kTurnStraight)) continue;
        const auto group =
            std::find_if(groups.begin(), groups.end(), [&](const SignalGroup& g) { return groupControlsMove(g, move); });
        if (group == groups.end()) continue;
        chosen[move.fromRoad] = int(group - groups.begin());
        if (move.kind == kTurnStraight) straight.insert(move.fromRoad);
    }
    return chosen;
}

std::vector<SignalStep> signalSteps(const Network& map, const GeoCache& geo, uint32_t id) {
    if (!signalled(map, id)) return {};
    const Node& node = *map.node(id);
    return runsProgram(node) ? programSteps(map, geo, node) : phaseSteps(map, geo, node);
}

void followSignalSteps(Network& map, uint32_t node, const std::vector<int>& before, const std::vector<int>& after) {
    for (Scenario& scenario : map.scenarios)
        for (ScenarioEvent& event : scenario.events) {
            const bool names = event.action == ScenarioEvent::Action::SetSignal && event.node == node;
            if (!names || event.step < 0 || event.step >= int(before.size())) continue;
            const auto step = std::find(after.begin(), after.end(), before[event.step]);
            if (step != after.end()) event.step = int(step - after.begin());
        }
}
