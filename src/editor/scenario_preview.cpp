// The run of the selected scenario that the map, the timeline and the panel show.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "document/scenario_json.h"
#include "editor/editor.h"
#include "editor/routes.h"
#include "editor/scenario_preview.h"
#include "editor/tools/scenario_tool.h"
#include "model/catalog.h"
#include "render/sight_blockers.h"
#include "scenario/route_check.h"

// The models that `sightProblems` misses could only hide more: what fails without them would fail with them, too.
bool ScenarioPreview::judged(const Scenario& scenario, size_t criterion) const {
    const bool ofSight =
        criterion < scenario.criteria.size() && scenario.criteria[criterion].kind == ScenarioCriterion::Kind::SeenInTime;
    return sightProblems.empty() || !ofSight || !run->results[criterion].pass;
}

void updateSightBlockers(Editor& editor) {
    ScenarioPreview& preview = *editor.work->scenarioPreview;
    if (preview.sightBlockersRevision == editor.revision && preview.sightBlockersPropCount == editor.network.props.size()) return;
    preview.sightBlockersRevision = editor.revision;
    preview.sightBlockersPropCount = editor.network.props.size();
    preview.sightBlockers.clear();
    for (const Prop& prop : editor.network.props) {
        const int index = catalogIndex(prop.model);
        const Model* model = index >= 0 ? editor.renderer.models.get(index) : nullptr;
        SightBlocker blocker;
        if (model && sightBlocker(prop, *model, blocker)) preview.sightBlockers.push_back(blocker);
    }
}

const ScenarioRun* scenarioRun(Editor& editor) {
    const Scenario* selected = selectedScenario(editor);
    if (!selected) return nullptr;
    if (editor.geoCache.dirty()) editor.refreshGeometry();
    const Scenario& scenario = *selected;
    std::string key = scenarioFingerprint(scenario);
    ScenarioPreview& preview = *editor.work->scenarioPreview;
    if (preview.run && preview.runRevision == editor.revision && preview.runKey == key) return preview.run.get();

    if (preview.runRevision != editor.revision) preview.signals.clear();
    updateSightBlockers(editor);
    preview.run =
        std::make_shared<ScenarioRun>(runScenario(editor.network, editor.geoCache, scenario, kRunStep, preview.sightBlockers));
    const auto canBeRead = [&](int model) { return editor.renderer.models.get(model) != nullptr; };
    preview.sightProblems = sightProblems(editor.network, scenario, canBeRead);
    preview.offRoute = whoLeftTheirRoute(laneRouter(editor), scenario, *preview.run);
    preview.runKey = std::move(key);
    preview.runRevision = editor.revision;
    return preview.run.get();
}

const std::vector<SignalStep>& previewSignalSteps(Editor& editor, uint32_t node) {
    const auto [entry, isNew] = editor.work->scenarioPreview->signals.try_emplace(node);
    if (isNew) entry->second = signalSteps(editor.network, editor.geoCache, node);
    return entry->second;
}
