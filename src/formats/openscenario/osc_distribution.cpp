#include <algorithm>
#include <cmath>

#include "formats/openscenario/osc_writer.h"
#include "scenario/variants.h"

namespace osc {

namespace {

using Dist = ScenarioParam::Dist;

void writeRange(Xml& xml, const ScenarioParam& param, double beyond = 0) {
    xml.leaf("Range", "lowerLimit", number(std::min(param.lo, param.hi)), "upperLimit",
             number(std::max(param.lo, param.hi) + beyond));
}

// Drawn at random, by the simulator.
void writeStochastic(Xml& xml, const ScenarioParam& param) {
    const Nested distribution(xml, "StochasticDistribution", "parameterName", param.name);
    if (param.dist != Dist::List) {
        const Nested uniform(xml, "UniformDistribution");
        return writeRange(xml, param);
    }
    const Nested set(xml, "ProbabilityDistributionSet");
    for (const float value : paramValues(param, 1, 0)) xml.leaf("Element", "value", number(value), "weight", 1);
}

// Numbers are rounded, and simulators would find a last value that lies just on the limit beyond it.
bool endsOnStep(const ScenarioParam& param, float step) {
    constexpr double kClose = 1e-3;  // steps
    const double steps = std::abs(double(param.hi) - param.lo) / step;
    return std::abs(steps - std::round(steps)) < kClose;
}

void writeDeterministic(Xml& xml, const ScenarioParam& param) {
    const Nested distribution(xml, "DeterministicSingleParameterDistribution", "parameterName", param.name);
    if (param.dist == Dist::Range) {
        constexpr float kLeastStep = 0.0001f;  // without a step nobody would get to the end
        const float step = std::max(std::abs(param.step), kLeastStep);
        const Nested range(xml, "DistributionRange", "stepWidth", number(step));
        return writeRange(xml, param, endsOnStep(param, step) ? step / 1000 : 0);
    }
    const Nested set(xml, "DistributionSet");
    for (const float value : paramValues(param, 1, 0)) xml.leaf("Element", "value", number(value));
}

}  // namespace

std::string distributionText(const OscOptions& options, const Scenario& scenario, const std::string& scenarioFile) {
    const auto any = [&](const auto& holds) { return std::any_of(scenario.params.begin(), scenario.params.end(), holds); };
    if (!any([](const ScenarioParam& param) { return param.dist != Dist::Fixed; })) return {};
    const bool random = any([](const ScenarioParam& param) { return param.dist == Dist::Uniform; });

    return oscFile(options, scenario.name + " variants", [&](Xml& xml) {
        Nested distribution(xml, "ParameterValueDistribution");
        xml.leaf("ScenarioFile", "filepath", scenarioFile);
        if (random)
            distribution.in("Stochastic", "numberOfTestRuns", 10, "randomSeed", 1);
        else
            distribution.in("Deterministic");
        for (const ScenarioParam& param : scenario.params)
            if (param.dist != Dist::Fixed) random ? writeStochastic(xml, param) : writeDeterministic(xml, param);
    });
}

}  // namespace osc
