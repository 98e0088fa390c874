// The run of the selected scenario that the map, the timeline and the panel show.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "document/scenario_json.h"
#include "editor/editor.h"
#include "model/catalog.h"
#include "render/sight_blockers.h"

void Editor::updateSightBlockers() {
    if (sightBlockersRevision == revision && sightBlockersPropCount == network.props.size()) return;
    sightBlockersRevision = revision;
    sightBlockersPropCount = network.props.size();
    sightBlockers.clear();
    for (const Prop& prop : network.props) {
        const int index = catalogIndex(prop.model);
        const Model* model = index >= 0 ? renderer.models.get(index) : nullptr;
        SightBlocker blocker;
        if (model && sightBlocker(prop, *model, blocker)) sightBlockers.push_back(blocker);
    }
}

const ScenarioRun* Editor::scenarioRun() {
    if (selectedScenario < 0 || selectedScenario >= int(network.scenarios.size())) return nullptr;
    if (geoCache.dirty()) refreshGeometry();
    const Scenario& scenario = network.scenarios[selectedScenario];
    std::string key = scenarioFingerprint(scenario);
    if (previewRun && previewRunRevision == revision && previewRunKey == key) return previewRun.get();

    if (previewRunRevision != revision) previewSignals.clear();
    updateSightBlockers();
    previewRun = std::make_shared<ScenarioRun>(runScenario(network, geoCache, scenario, kRunStep, sightBlockers));
    previewRunKey = std::move(key);
    previewRunRevision = revision;
    return previewRun.get();
}

const std::vector<SignalStep>& Editor::previewSignalSteps(uint32_t node) {
    const auto [entry, isNew] = previewSignals.try_emplace(node);
    if (isNew) entry->second = signalSteps(network, geoCache, node);
    return entry->second;
}
