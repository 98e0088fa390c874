// Traffic lights: what the junctions' plans show, step by step.

#include "formats/openscenario/osc_writer.h"
#include "geometry/traffic_lights.h"
#include "scenario/signal_steps.h"

namespace osc {

std::string signalController(const OdrSignalPlan& plan) { return "junction_" + std::to_string(plan.junction); }

std::string openScenarioSignals(const std::vector<OdrSignalPlan>& plans) {
    if (plans.empty()) return {};
    Xml xml(2);
    const auto writeStep = [&xml](const OdrSignalPlan& plan, const OdrSignalPlan::Step& step, const std::string& name) {
        const Nested element(xml, "Phase", "name", name, "duration", step.duration);
        for (size_t i = 0; i < plan.signals.size(); ++i)
            xml.leaf("TrafficSignalState", "trafficSignalId", plan.signals[i], "state",
                     signalLampState(i < step.states.size() ? step.states[i] : "red", i < plan.lamps.size() ? plan.lamps[i] : 3));
    };
    {
        const Nested signals(xml, "TrafficSignals");
        for (const OdrSignalPlan& plan : plans) {
            std::vector<OdrSignalPlan::Step> steps = plan.steps;
            std::erase_if(steps, [](const OdrSignalPlan::Step& step) { return !(step.duration > 0); });
            std::vector<std::string> names;
            double cycle = 0;
            for (const OdrSignalPlan::Step& step : steps) {
                names.push_back(step.name);
                cycle += step.duration;
            }
            const std::string name = signalController(plan);
            const Nested controller(xml, "TrafficSignalController", "name", name, "delay", cycleStart(plan.offset, cycle));
            names = signalStepNames(std::move(names));
            for (size_t i = 0; i < steps.size(); ++i) writeStep(plan, steps[i], names[i]);
        }
    }
    return xml.text;
}

const char* signalLampState(const std::string& state, int lamps) {
    if (lamps == 2) return state == "off" ? "off;off" : state == "green" ? "off;on" : "on;off";
    constexpr struct {
        const char *state, *lamps;
    } kStates[] = {{"off", "off;off;off"},
                   {"green", "off;off;on"},
                   {"yellow", "off;on;off"},
                   {"red;yellow", "on;on;off"},
                   {"yellow flashing", "off;flashing;off"}};
    for (const auto& row : kStates)
        if (state == row.state) return row.lamps;
    return "on;off;off";
}

}  // namespace osc
