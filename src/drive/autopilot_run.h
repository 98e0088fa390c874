#pragma once
// A route, or a scenario as its ego, driven by the autopilot from start to end as fast as the computer can.
//
// The same job on the same map gives the same drive, frame by frame.

#include <memory>
#include <string>
#include <vector>

#include "drive/car.h"
#include "drive/driving_analysis.h"
#include "scenario/scenario_run.h"

struct AutopilotJob {
    AutopilotMode mode = AutopilotMode::Guided;
    std::vector<ScenarioPoint> route{};    // waypoints, without a scenario
    const Scenario* scenario = nullptr;    // its ego is driven
    std::vector<SightBlocker> blockers{};  // what hides the scenario's actors from a driver
    float timeLimit = 0;                   // s; 0 = what the route or the scenario takes
};

struct AutopilotFrame {
    float time = 0;  // s
    Car car;
};

struct AutopilotRun {
    bool driven = false;    // false when the drive could not even begin
    bool finished = false;  // arrived, or drove the scenario to its end
    std::string ending;     // how, or why not, in one sentence
    ApReport report;
    std::vector<AutopilotFrame> frames;
    std::shared_ptr<ScenarioRun> scenarioRun;  // judged; absent for a route
    int egoIndex = -1;

    const AutopilotFrame* at(float time) const;  // the frame shown then; null without any
};

AutopilotRun runAutopilot(const Network& map, const GeoCache& geo, const AutopilotJob& job, ModelSizes sizes = {});
