#pragma once
// The orbit camera: looks at a target from a distance, or straight down on it with north up.

#include <glm/mat4x4.hpp>
#include <glm/vec3.hpp>

struct Camera {
    glm::vec3 target{0};
    float yaw = 0.610865f;    // rad, 0 looks north
    float pitch = 0.663225f;  // rad above the horizon
    float distance = 90;      // m
    float fov = 0.872665f;    // rad, vertical
    bool topDown = false;
    float halfHeight = 120;  // m of ground above and below the middle, when looking down

    glm::vec3 eye() const;
    glm::mat4 view() const;
    glm::mat4 proj(float aspect) const;  // clip depth runs from -1 to 1
};
