#pragma once
// Whether a run shows what it should: its verdicts, and the measures that they rest on.

#include <vector>

#include "scenario/scenario_run.h"

// Measures a recorded run and holds it against the scenario's criteria.
void judgeScenario(const Network& map, const GeoCache& geo, const Scenario& scenario, ScenarioRun& run,
                   const std::vector<SightBlocker>& blockers);

// The same in two parts, for a run that is judged while it grows. The first one measures only the frames that are new, and so
// costs as much after an hour as at the start.
void measureNewFrames(const Network& map, const GeoCache& geo, const Scenario& scenario, ScenarioRun& run,
                      const std::vector<SightBlocker>& blockers);
void judgeMeasured(const Network& map, const GeoCache& geo, const Scenario& scenario, ScenarioRun& run);

// The rest is for the judging itself (scenario_judge.cpp, ego_sight.cpp). As it stands, a size is that of a background vehicle.
struct BodySize {
    float halfLength = kTrafficHalfLength, halfWidth = kTrafficHalfWidth, height = 1.5f;
};
std::vector<BodySize> actorSizes(const Scenario& scenario);

// Goes on with the run's record of what the ego sees, up to the last frame.
void recordSight(const Network& map, const GeoCache& geo, const Scenario& scenario, const std::vector<SightBlocker>& blockers,
                 ScenarioRun& run);

// Background vehicles of a frame; none when the run did not record them.
const std::vector<ActorFrame>& trafficAt(const ScenarioRun& run, size_t frame);
