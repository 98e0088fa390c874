#include "editor/scenario_light.h"

#include <algorithm>

#include "editor/drive/drive.h"
#include "editor/tools/scenario_tool.h"
#include "geometry/geo_frame.h"
#include "geometry/sun.h"

namespace {

// Who drives or watches a run sees the light that its scenario has, whatever is selected meanwhile.
const Scenario* shownScenario(const Editor& editor) {
    if (const Drive* drive = editor.work->driving->drive.get()) {
        if (drive->session.scenario) return &drive->session.scenario->scenario;
        if (drive->replay) return drive->replayScenario ? &*drive->replayScenario : nullptr;
    }
    return editor.tool == Tool::Scenarios && editor.mode == EditorMode::Edit ? selectedScenario(editor) : nullptr;
}

}  // namespace

void applyScenarioLight(const Editor& editor, RenderSettings& settings) {
    constexpr float kLowestSun = 2;                  // degrees; a lower one would only make shadows without end
    constexpr float kTwilight = 6, kFullLight = 10;  // degrees below and above the horizon
    const Scenario* scenario = shownScenario(editor);
    if (!editor.scenarioTool->showWeather || !scenario || !scenario->environment.set) return;
    const ScenarioEnvironment& weather = scenario->environment;
    const SunPlace sun = scenarioSun(editor.network, weather);
    const GeoOrigin& origin = editor.network.geoOrigin;
    const double north = origin.set ? GeoFrame(origin).trueNorthDeg(editor.camera.target) : 0;
    settings.sunAzimuth = float(180 - (north + sun.azimuth));
    settings.sunElevation = std::max(kLowestSun, float(sun.elevation));
    settings.daylight = std::clamp((float(sun.elevation) + kTwilight) / (kTwilight + kFullLight), 0.f, 1.f);
    settings.cloudCover = float(weather.cloud) / 8;
    settings.scenarioFog = weather.fog;
}
