#pragma once
// Somebody drives over the map: alone, with cruise control, or watching the autopilot. Everything but the picture.

#include <memory>
#include <optional>

#include "drive/assist.h"
#include "drive/car.h"
#include "drive/driving_analysis.h"
#include "drive/navigation.h"
#include "drive/scenario_drive.h"
#include "drive/traffic_rules.h"

struct DriveSession {
    // The map, its geometry and the router must stay as they are until the drive ends.
    DriveSession(const Network& map, const GeoCache& geo, const LaneRouter& router, ModelSizes sizes = {});

    // Puts the car onto the ground at or below a place, standing still.
    void park(const glm::vec3& at, float heading);
    // Plays a scenario around the car, on the road that its weather makes.
    void play(const Scenario& scenario, std::vector<SightBlocker> blockers);
    // Goes on by some seconds with these keys down, in steps that do not depend on how many pictures are drawn.
    void advance(const DriveInput& keys, float seconds);

    void setCruise(bool on);
    void setAutopilot(bool on);

    World world;
    Car car;
    Navigation navigation;
    TrafficRules rules;
    DriveLog log;
    std::optional<ScenarioDrive> scenario;

    bool cruise = false, autopilot = false;  // the autopilot also sets the speed
    AutopilotMode mode = AutopilotMode::Guided;
    AssistState assist;
    std::optional<ApAnalyzer> analyzer;  // of what the autopilot drove

    double time = 0, distance = 0;  // s and m driven
    // Of the last call, for how the body leans.
    glm::vec3 velocityBefore{0};
    float advanced = 0;  // s

private:
    void think(const DriveInput& keys, float dt);
    void takeOver();
    void analyze(const DriveInput& keys, float dt);

    const Network& map_;
    const GeoCache& geo_;
    const LaneRouter& router_;
    const CountryProfile& country_;  // of the map
    Rng rng_;
    DriveInput pressed_;  // by whoever drives
    float owed_ = 0;      // s, less than a step
    int step_ = 0;
    double analyzedTime_ = 0, analyzedDistance_ = 0;  // s and m, of the autopilot alone
    float onLineFor_ = 0;                             // s since it took over, until it is settled
    size_t shown_ = 0;                                // of the analyzer's findings
};
