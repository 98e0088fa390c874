#pragma once
// The one car of drive mode and of the autopilot: rear-wheel drive, six automatic gears, springs and tyres, steered by six keys.
//
// SI units throughout. The same keys on the same map give the same drive.

#include <array>
#include <cstdint>
#include <functional>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>

#include "drive/car_pose.h"
#include "drive/drive_world.h"

// Which keys are down. The brake also drives backwards, from a standstill.
struct DriveInput {
    bool throttle = false, brake = false, left = false, right = false, handbrake = false, boost = false;
};

// Random numbers that are the same everywhere.
struct Rng {
    uint32_t state = 0x9E3779B9;
    float next();  // from 0 up to, but not including, 1
};

// What a car does to the eye. Whoever draws it sets these; by default nobody does.
struct DriveFx {
    std::function<void(const glm::vec3& at, float strength)> smoke;  // of a tyre
    std::function<void(const glm::vec3& at)> sparks;                 // of a hard impact
};

struct Car {
    struct Wheel {
        float spin = 0;                  // rad rolled
        float steer = 0;                 // rad, positive = right
        float suspension = kRideHeight;  // m, from the body to the ground
        bool contact = false;
        glm::vec3 contactPoint{0};
        float slip = 0;  // rad between where it points and where it goes
    };

    glm::vec3 pos{0};  // at `kRideHeight` above the ground when it rests
    glm::vec3 vel{0};
    float heading = 0, yawRate = 0;  // rad, rad/s, positive = right
    std::array<Wheel, 4> wheels;     // in the order of `kWheels`
    float rpm = 800;
    int gear = 1;                                  // -1 reverse, 0 neutral, 1 to 6
    float throttle = 0, brake = 0, handbrake = 0;  // 0 to 1, following the keys
    float steer = 0;                               // rad, positive = right
    glm::vec2 accel{0};                            // m/s^2 forward and to the right, smoothed
    float grip = 1;                                // of the ground, times that of a dry road
    bool overEdge = false;                         // tips over an edge...
    glm::vec3 edgeDir{0};                          // ...this way

    // Stands the car onto the first surface below a point (the ground above it when there is none), as new.
    void parkFresh(const World& world, const glm::vec3& at, float towards);
    // Drives on at a speed at once, m/s, in the gear for it.
    void roll(float speed);
    // At most 1/15 s.
    void step(float dt, const DriveInput& keys, const World& world, Rng& rng, const DriveFx& fx);

    CarPose pose() const { return {pos, heading}; }
    float speed() const { return glm::length(glm::vec2(vel.x, vel.z)); }       // m/s over the ground
    glm::vec3 footing() const { return {pos.x, pos.y - kRideHeight, pos.z}; }  // the ground under the middle of a car at rest
};

// The largest angle that the keys steer to at a speed.
float fullLock(float speed);
inline constexpr float kRedLine = 7000;  // rpm
inline constexpr float kSteerRate = 6;   // 1/s, at which steering follows the keys
