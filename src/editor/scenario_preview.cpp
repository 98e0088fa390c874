// The run of the selected scenario that the map, the timeline and the panel show.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "document/scenario_json.h"
#include "editor/editor.h"
#include "editor/scenario_preview.h"
#include "editor/tools/scenario_tool.h"
#include "model/catalog.h"
#include "render/sight_blockers.h"

void updateSightBlockers(Editor& editor) {
    ScenarioPreview& scenarioPreview = *editor.work->scenarioPreview;
    if (scenarioPreview.sightBlockersRevision == editor.revision &&
        scenarioPreview.sightBlockersPropCount == editor.network.props.size())
        return;
    scenarioPreview.sightBlockersRevision = editor.revision;
    scenarioPreview.sightBlockersPropCount = editor.network.props.size();
    scenarioPreview.sightBlockers.clear();
    for (const Prop& prop : editor.network.props) {
        const int index = catalogIndex(prop.model);
        const Model* model = index >= 0 ? editor.renderer.models.get(index) : nullptr;
        SightBlocker blocker;
        if (model && sightBlocker(prop, *model, blocker)) scenarioPreview.sightBlockers.push_back(blocker);
    }
}

const ScenarioRun* scenarioRun(Editor& editor) {
    const Scenario* selected = selectedScenario(editor);
    if (!selected) return nullptr;
    if (editor.geoCache.dirty()) editor.refreshGeometry();
    const Scenario& scenario = *selected;
    std::string key = scenarioFingerprint(scenario);
    ScenarioPreview& scenarioPreview = *editor.work->scenarioPreview;
    if (scenarioPreview.run && scenarioPreview.runRevision == editor.revision && scenarioPreview.runKey == key)
        return scenarioPreview.run.get();

    if (scenarioPreview.runRevision != editor.revision) scenarioPreview.signals.clear();
    updateSightBlockers(editor);
    scenarioPreview.run = std::make_shared<ScenarioRun>(
        runScenario(editor.network, editor.geoCache, scenario, kRunStep, scenarioPreview.sightBlockers));
    scenarioPreview.runKey = std::move(key);
    scenarioPreview.runRevision = editor.revision;
    return scenarioPreview.run.get();
}

const std::vector<SignalStep>& previewSignalSteps(Editor& editor, uint32_t node) {
    const auto [entry, isNew] = editor.work->scenarioPreview->signals.try_emplace(node);
    if (isNew) entry->second = signalSteps(editor.network, editor.geoCache, node);
    return entry->second;
}
