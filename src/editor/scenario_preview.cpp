// The run of the selected scenario that the map, the timeline and the panel show.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "document/scenario_json.h"
#include "editor/editor.h"
#include "editor/sight_blockers.h"
#include "geometry/prop_transform.h"
#include "model/catalog.h"

bool sightBlocker(const Prop& prop, const Model& model, SightBlocker& blocker) {
    constexpr float kLowest = 1.5f;    // m, lower ones are seen over
    constexpr float kThinnest = 0.4f;  // m, half of it; thinner ones are seen past
    constexpr float kEyes = 2.5f;      // m, in a lorry: what is wide above, like a tree's crown, hides nothing
    constexpr int kBands = 8;

    const glm::mat4 toWorld = propTransform(prop);
    const glm::vec3 scale(glm::length(glm::vec3(toWorld[0])), glm::length(glm::vec3(toWorld[1])),
                          glm::length(glm::vec3(toWorld[2])));
    const float height = (model.boundsMax.y - model.boundsMin.y) * scale.y;
    if (!(height >= kLowest)) return false;

    const int bands = std::clamp(int(std::ceil(kBands * kEyes / height)), 1, kBands);
    const glm::vec4& plan = model.footprint[bands - 1];  // min x, min z, max x, max z
    if (!(plan.z > plan.x && plan.w > plan.y)) return false;
    blocker.halfLength = (plan.z - plan.x) / 2 * scale.x;
    blocker.halfWidth = (plan.w - plan.y) / 2 * scale.z;
    if (blocker.halfLength < kThinnest && blocker.halfWidth < kThinnest) return false;

    const glm::vec4 centre = toWorld * glm::vec4((plan.x + plan.z) / 2, 0, (plan.y + plan.w) / 2, 1);
    blocker.centre = {centre.x, centre.z};
    blocker.axis = glm::normalize(glm::vec2(toWorld[0].x, toWorld[0].z));
    blocker.bottom = prop.pos.y;
    blocker.top = prop.pos.y + height;
    return true;
}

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
    setSightBlockers(&sightBlockers);
    previewRun = std::make_shared<ScenarioRun>(runScenario(network, geoCache, scenario, kRunStep));
    setSightBlockers(nullptr);
    previewRunKey = std::move(key);
    previewRunRevision = revision;
    return previewRun.get();
}

const std::vector<SignalStep>& Editor::previewSignalSteps(uint32_t node) {
    const auto [entry, isNew] = previewSignals.try_emplace(node);
    if (isNew) entry->second = signalSteps(network, geoCache, node);
    return entry->second;
}
