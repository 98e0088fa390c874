#pragma once
// What the judging of a run shares. Private to it.

#include <vector>

#include "scenario/scenario_run.h"

// As it stands, of a background vehicle.
struct BodySize {
    float halfLength = kTrafficHalfLength, halfWidth = kTrafficHalfWidth, height = 1.5f;
};
std::vector<BodySize> actorSizes(const Scenario& scenario);

// Goes on with the run's record of what the ego sees, up to the last frame.
void judgeSight(const Network& map, const GeoCache& geo, const Scenario& scenario, const std::vector<SightBlocker>& blockers,
                ScenarioRun& run);

// Background vehicles of a frame; none when the run did not record them.
const std::vector<ActorFrame>& trafficAt(const ScenarioRun& run, size_t frame);
