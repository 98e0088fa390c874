// What switches the traffic lights: controllers, the timed plan for scenarios, and the signal program itself.

#include <algorithm>
#include <iterator>

#include "formats/opendrive/odr_writer.h"
#include "geometry/traffic_lights.h"

namespace odr {
namespace {

std::string junctionName(const JunctionSite& site) { return "junction " + std::to_string(site.id); }

const char* signalColours(SignalState state) {
    constexpr const char* kStates[] = {"red", "red;yellow", "green", "yellow", "yellow flashing", "off"};
    static_assert(std::size(kStates) == kSignalStateCount);
    const int i = static_cast<int>(state);
    return kStates[i >= 0 && i < kSignalStateCount ? i : 0];
}

// Lights that change together. Returns the controller's id, or -1 where there are none.
int addController(Run& run, const JunctionSite& site, const std::string& name, size_t sequence, const std::vector<int>& lights,
                  Xml& junction) {
    if (lights.empty()) return -1;
    const int id = run.nextController++;
    Xml controller(1);
    controller.begin("controller", "id", id, "name", junctionName(site) + " " + name);
    for (const int light : lights) controller.leaf("control", "signalId", light, "type", 0);
    controller.end();
    run.controllers.push_back(std::move(controller.text));
    junction.leaf("controller", "id", id, "type", 0, "sequence", sequence);
    return id;
}

// --- Simple phases --------------------------------------------------------------------------------------------------

struct Phase {
    std::vector<int> lights;
    SignalPhase times;
};

std::vector<Phase> phasesOf(const Run& run, const Node& node, const JunctionHeads& heads) {
    std::vector<Phase> phases;
    for (const SignalPhase& phase : signalPhases(run.map, run.cache, node)) {
        Phase& added = phases.emplace_back(Phase{{}, phase});
        for (const uint32_t road : phase.roads)
            if (const auto light = heads.main.find(road); light != heads.main.end()) added.lights.push_back(light->second);
    }
    return phases;
}

void planPhases(const std::vector<Phase>& phases, OdrSignalPlan& plan) {
    for (size_t i = 0; i < phases.size(); ++i) {
        const SignalPhase& times = phases[i].times;
        const struct {
            const char* name;
            float duration;
            SignalState state;
        } parts[] = {{"green", times.green, SignalState::Green},
                     {"yellow", times.yellow, SignalState::Amber},
                     {"allred", times.allRed, SignalState::Red}};
        for (const auto& part : parts) {
            if (!(part.duration > 0)) continue;
            OdrSignalPlan::Step& step = plan.steps.emplace_back();
            step.name = "phase" + std::to_string(i) + "_" + part.name;
            step.duration = part.duration;
            for (const int light : plan.signals) {
                const std::vector<int>& released = phases[i].lights;
                const bool ours = std::find(released.begin(), released.end(), light) != released.end();
                step.states.push_back(signalColours(ours ? part.state : SignalState::Red));
            }
        }
    }
}

// --- Signal programs ------------------------------------------------------------------------------------------------

void planProgram(const SignalProgram& program, const JunctionHeads& heads, OdrSignalPlan& plan) {
    for (size_t g = 0; g < program.groups.size(); ++g)
        plan.lamps.insert(plan.lamps.end(), heads.groups[g].size(),
                          program.groups[g].kind == SignalGroup::Kind::Pedestrians ? 2 : 3);
    for (const SignalStage& stage : program.stages) {
        OdrSignalPlan::Step& step = plan.steps.emplace_back();
        step.name = stage.name;
        step.duration = stage.duration;
        step.actuated = stage.actuated;
        for (size_t g = 0; g < program.groups.size(); ++g) {
            const SignalState state = g < stage.states.size() ? stage.states[g] : SignalState::Red;
            step.states.insert(step.states.end(), heads.groups[g].size(), signalColours(state));
        }
    }
}

void writeGroup(Xml& xml, const SignalGroup& group, size_t index, int controller) {
    constexpr const char* kKinds[] = {"vehicle", "pedestrian", "bicycle"};
    xml.leaf("group", "index", index, "name", group.name, "kind", kKinds[std::clamp(static_cast<int>(group.kind), 0, 2)], "turns",
             group.turns, "controller", controller);
}

// Leaves detectors out that lie on other roads.
void writeDetector(Xml& xml, const Run& run, const JunctionSite& site, const SignalDetector& detector, size_t index) {
    const EndRef* end = endOf(run, site.ends, detector.road);
    if (!end) return;
    const ORoad& road = run.road(*end);
    const double s = end->atStart ? detector.distance : road.length - detector.distance;
    const bool oneLane = detector.lane >= 0 && size_t(detector.lane) < road.laneIds.size();
    xml.leaf("detector", "index", index, "name", detector.name, "road", road.id, "s", std::clamp(s, 0.0, road.length), "length",
             detector.length, "lane", oneLane ? road.laneIds[detector.lane] : 0, "type", detector.button ? "pushButton" : "loop");
}

void writeStage(Xml& xml, const SignalStage& stage) {
    xml.begin("stage", "name", stage.name, "duration", stage.duration);
    if (stage.actuated) xml.attrs("actuated", "true", "minGreen", stage.minGreen, "maxGreen", stage.maxGreen, "gap", stage.gap);
    for (size_t g = 0; g < stage.states.size(); ++g) xml.leaf("state", "group", g, "value", signalStateName(stage.states[g]));
    for (const int detector : stage.detectors) xml.leaf("call", "detector", detector);
    xml.end();
}

void writeProgram(Xml& xml, const Run& run, const JunctionSite& site, const std::vector<int>& controllers) {
    const SignalProgram& program = site.node.program;
    float cycle = 0;
    for (const SignalStage& stage : program.stages) cycle += std::max(stage.duration, 0.0f);

    xml.begin("userData", "code", "korvantis:signalProgram", "value", junctionName(site));
    xml.begin("program", "offset", program.offset, "cycle", cycle);
    for (size_t i = 0; i < program.groups.size(); ++i) writeGroup(xml, program.groups[i], i, controllers[i]);
    for (size_t i = 0; i < program.detectors.size(); ++i) writeDetector(xml, run, site, program.detectors[i], i);
    for (const SignalStage& stage : program.stages) writeStage(xml, stage);
    xml.end();
    xml.end();
}

}  // namespace

void addControllers(Run& run, const JunctionSite& site, const JunctionHeads& heads, Xml& junction) {
    const Node& node = site.node;
    if (node.control != JunctionControl::Signals) return;
    OdrSignalPlan plan;
    plan.junction = site.id;
    plan.node = node.id;
    plan.roadSignals.assign(heads.main.begin(), heads.main.end());
    plan.offset = cycleOffset(run.map, run.cache, node);
    plan.signals = heads.all;

    if (runsProgram(node)) {
        const std::vector<SignalGroup>& groups = node.program.groups;
        std::vector<int> controllers;
        for (size_t i = 0; i < groups.size(); ++i)
            controllers.push_back(addController(run, site, groups[i].name, i, heads.groups[i], junction));
        planProgram(node.program, heads, plan);
        writeProgram(junction, run, site, controllers);
    } else {
        const std::vector<Phase> phases = phasesOf(run, node, heads);
        for (size_t i = 0; i < phases.size(); ++i)
            addController(run, site, "phase " + std::to_string(i), i, phases[i].lights, junction);
        planPhases(phases, plan);
    }
    if (!plan.signals.empty()) run.stats.plans.push_back(std::move(plan));
}

}  // namespace odr
