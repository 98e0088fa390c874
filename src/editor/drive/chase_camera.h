#pragma once
// The view of the driven car: from behind, a little in the direction it slides, and never from under the ground.

#include "drive/car.h"
#include "drive/ground_contact.h"
#include "render/camera.h"

struct ChaseCamera {
    float yaw = 0;                     // rad, behind the car
    float lookYaw = 0, lookPitch = 0;  // rad that the driver looks aside and up
    float sinceLook = 1e9f;            // s
    float distance = 11;               // m, that the driver chose...
    float near = 11;                   // ...and that there is room for
    float fov = 0.872665f;             // rad, of a standing car

    void startBehind(const Car& car) {
        yaw = -car.heading;
        near = distance;
    }
    void look(float dx, float dy);  // px that the pointer moved
    void zoom(float clicks);        // of the wheel
    void follow(Camera& camera, const World& world, const Car& car, const CarBodyPose& pose, float dt);
};
