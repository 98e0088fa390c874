#pragma once
// Background traffic, and what somebody sees of it who watches from a bridge.

#include <cstdint>
#include <vector>

#include "scenario/plan_box.h"
#include "scenario/scenario_sim.h"

inline constexpr float kStep = 0.05f;

inline Scenario trafficOf(int vehicles) {
    Scenario scenario;
    scenario.traffic.vehicles = vehicles;
    return scenario;
}

// What somebody sees in all vehicles together.
struct Crossings {
    int roads = 0;    // changed
    int touches = 0;  // steps in which two were in one another
};

inline Crossings watch(ScenarioSim& sim, float until) {
    Crossings seen;
    std::vector<uint32_t> roads(sim.traffic().size());
    while (sim.time() < until) {
        sim.step(kStep);
        const std::vector<ActorFrame>& all = sim.traffic();
        for (size_t i = 0; i < all.size(); ++i) {
            seen.roads += all[i].road != roads[i];
            roads[i] = all[i].road;
            for (size_t j = 0; j < i; ++j)
                seen.touches += overlap(boxAt(all[i].pos, all[i].dir, kTrafficHalfLength, kTrafficHalfWidth),
                                        boxAt(all[j].pos, all[j].dir, kTrafficHalfLength, kTrafficHalfWidth));
        }
    }
    return seen;
}
