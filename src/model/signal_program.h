#pragma once
// What a junction's traffic lights do: a simple list of phases, or a full program of groups, stages and detectors.

#include <cstdint>
#include <string>
#include <vector>

#include "model/vocabulary.h"

struct SignalPhase {
    std::vector<uint32_t> roads;  // approaches that get green
    float green = 25;             // s
    float yellow = 3;             // s
    float allRed = 2;             // s

    bool operator==(const SignalPhase&) const = default;
};

struct SignalGroup {
    enum class Kind : int { Vehicles, Pedestrians, Bicycles };
    static constexpr int kKindCount = 3;

    std::string name;
    Kind kind = Kind::Vehicles;
    std::vector<uint32_t> roads;  // approaches, or the roads whose crossings are served
    int turns = 0;                // `Turn` bits of a vehicle group; 0 = every movement

    bool operator==(const SignalGroup&) const = default;
};

struct SignalStage {
    std::string name;
    float duration = 20;              // s, fixed time, also in fixed-time exports
    std::vector<SignalState> states;  // one per group
    bool actuated = false;            // runs only when a detector calls it
    float minGreen = 5;               // s
    float maxGreen = 40;              // s
    float gap = 3;                    // s, each detection extends the green by this much
    std::vector<int> detectors;       // indices of the detectors that call this stage

    bool operator==(const SignalStage&) const = default;
};

struct SignalDetector {
    std::string name;
    uint32_t road = 0;
    int lane = -1;        // -1 = every arriving lane
    float distance = 30;  // m, of its far end before the stop line
    float length = 2;     // m
    bool button = false;  // a pedestrian's push button rather than a loop in the road

    bool operator==(const SignalDetector&) const = default;
};

struct SignalProgram {
    bool enabled = false;  // used instead of the node's simple phases
    std::vector<SignalGroup> groups;
    std::vector<SignalStage> stages;
    std::vector<SignalDetector> detectors;
    float offset = 0;  // s into the cycle at time 0

    // The stages go on being called by the others.
    void removeDetector(int index) {
        for (SignalStage& stage : stages) {
            std::erase_if(stage.detectors, [&](int i) { return i == index || i >= int(detectors.size()); });
            for (int& detector : stage.detectors) detector -= detector > index;
        }
        detectors.erase(detectors.begin() + index);
    }

    bool operator==(const SignalProgram&) const = default;
};
