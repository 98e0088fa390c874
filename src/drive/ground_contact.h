#pragma once
// How the ground lies under a car, and how its drawn body stands on that.

#include <array>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>

#include "drive/car_pose.h"
#include "drive/drive_world.h"

struct Car;

// What the wheels stand on, in the order of `kWheels`.
struct WheelGround {
    std::array<Surface, 4> under;
    // Whether a wheel's ground belongs to the car's own: the top of a kerb or wall beside the car carries nothing.
    std::array<bool, 4> reachable{};
    float pitch = 0, roll = 0;  // rise per metre ahead and to the right

    float rise(float across, float along) const { return along * pitch + across * roll; }
};
WheelGround groundUnder(const World& world, const CarPose& car);

// The attitude of the drawn body: it follows the ground and leans with what its passengers feel. Angles are (pitch, roll), rad;
// positive raises the nose and the right side.
struct CarBodyPose {
    glm::vec2 ground{0};
    glm::vec2 lean{0};
    glm::vec2 felt{0};  // m/s^2 forward and to the right
    bool ready = false;

    // Once for each picture, after `dt` seconds of driving that changed the velocity from `before`.
    void update(const World& world, const Car& car, const glm::vec3& before, float dt);
};
