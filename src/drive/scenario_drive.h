#pragma once
// A scenario played around the driven car, which takes the place of its ego.

#include <string>

#include "drive/car.h"
#include "scenario/scenario_run.h"

struct ScenarioDrive {
    // The map, its geometry and the scenario must outlive the drive.
    ScenarioDrive(const Network& map, const GeoCache& geo, const Scenario& scenario, std::vector<SightBlocker> blockers);

    // Goes on by the seconds that the car was driven, in whole frames.
    void step(const Car& car, float dt);
    // Holds what was driven so far against the criteria.
    void judge();
    // How it went, in one sentence. Only a whole scenario can be passed.
    std::string verdict() const;

    const Network& map;
    const GeoCache& geo;
    const Scenario& scenario;
    const std::vector<SightBlocker> blockers;  // what hides actors from the driver
    const int ego;
    ScenarioSim sim;
    ScenarioRun run;  // up to the scenario's end; whoever drives on does so with its traffic, unrecorded
    bool ended = false;

private:
    float owed_ = 0;  // s driven, but not simulated
};
