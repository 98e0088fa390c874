#pragma once
// Exits, entrances and lane splits: where a ramp can leave or join a road, and along which line.

#include <cstdint>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "model/curve.h"
#include "model/profile.h"

struct Network;

struct RampSpec {
    enum class Kind : int { Exit, Entrance, Split };

    Kind kind = Kind::Exit;
    int lanes = 1;          // 1 to 3
    float auxLength = 120;  // m of deceleration or acceleration lane at full width
    float length = 160;     // m of the ramp road
    float radius = 150;     // m
    float angle = 30;       // degrees by which it turns away
    float rise = 0;         // m by which its far end lies above the gore
    bool takeRoom = true;   // narrow the shoulder or verge for the auxiliary lane before widening the road
    bool innerEdge = true;  // copy the road's edge lanes to the ramp's side at the gore
};

// The line of the ramp that `addRampRoad` would build, from or to its gore. On failure `error` takes one sentence for the user.
bool rampPreview(const Network& map, uint32_t road, int lane, float s, const RampSpec& spec, std::vector<glm::vec3>& points,
                 std::string* error = nullptr);

// Builds a ramp with its auxiliary lane and gore (add_ramp.cpp). Returns its road, or 0. `note` says what was adjusted to fit.
uint32_t addRampRoad(Network& map, uint32_t road, int lane, float s, const RampSpec& spec, std::string* error = nullptr,
                     std::string* note = nullptr);

// What a ramp attaches to.
struct RampPlace {
    int lane = -1;
    int side = 1;             // +1 goes to the road's right, -1 to its left
    int dir = 1;              // of the lane that was picked
    int lanes = 1;            // of the ramp
    float centre = 0;         // lateral position of the ramp road's centre at the gore
    float width = 0;          // m, of each ramp lane
    float taper = 0;          // m
    std::vector<int> beyond;  // the lanes between `lane` and the road's edge that are there, from the inside out
};

bool placeRamp(const Profile& profile, int lane, float s, const RampSpec& spec, RampPlace& place, std::string* error = nullptr,
               bool drivesLeft = false);

// The ramp road's line in its own direction of travel, without the gore. `road` looks the way its traffic drives there, and the
// ramp begins `centre` metres to the right of it. Only the sign of `side` counts.
std::vector<glm::vec3> rampPath(const CurveSample& road, float centre, int side, const RampSpec& spec);
