#include "editor/drive/chase_camera.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/gtc/constants.hpp>
#include <glm/trigonometric.hpp>

namespace {

float wrapped(float angle) { return std::remainder(angle, glm::two_pi<float>()); }

// Higher up from farther away.
float pitchFor(float distance) {
    constexpr float kUsual = 11, kPerMetre = 0.9f, kMost = 30;  // m, degrees
    const float beyond = (distance - kUsual) * kPerMetre;
    return glm::radians(beyond < -4 ? 7 : std::min(beyond, kMost) + 11);
}

}  // namespace

void ChaseCamera::look(float dx, float dy) {
    constexpr float kYaw = 0.0035f, kPitch = 0.0025f;  // rad per px
    if (std::abs(dx) + std::abs(dy) <= 0.5f) return;
    lookYaw = wrapped(lookYaw - kYaw * dx);
    lookPitch = std::clamp(lookPitch + kPitch * dy, -0.15f, 0.9f);
    sinceLook = 0;
}

void ChaseCamera::zoom(float clicks) { distance = std::clamp(distance * std::pow(0.9f, clicks), 4.f, 60.f); }

void ChaseCamera::follow(Camera& camera, const World& world, const Car& car, const CarBodyPose& pose, float dt) {
    constexpr float kReturns = 1;                // s after the last look aside
    constexpr float kDriving = 2, kSliding = 4;  // m/s
    sinceLook += dt;
    if (sinceLook > kReturns) {
        const float stays = std::exp(-dt * (car.speed() > kDriving ? 2.5f : 0.8f));
        lookYaw *= stays;
        lookPitch *= stays;
    }
    const glm::vec2 ahead = car.pose().forward();
    float behind = -car.heading;
    if (car.speed() > kSliding && car.vel.x * ahead.x + car.vel.z * ahead.y > 0)
        behind += 0.35f * wrapped(car.heading - headingAlong(car.vel));
    yaw = wrapped(yaw + wrapped(behind - yaw) * (1 - std::exp(-7 * dt)));

    camera.topDown = false;
    camera.distance = distance;
    camera.yaw = yaw + lookYaw;
    camera.pitch = pitchFor(distance) - 0.8f * pose.ground.x + lookPitch;
    camera.target = car.pos + glm::vec3(1.5f * ahead.x, 1.4f, 1.5f * ahead.y);
    camera.fov = fov + glm::radians(10.f) * std::min(car.speed() / 40, 1.f);

    constexpr float kClearance = 0.6f;  // m
    constexpr int kMostRaises = 8;
    for (int i = 0; i < kMostRaises; ++i) {
        const glm::vec3 eye = camera.eye();
        if (eye.y > world.height({eye.x, eye.z}, eye.y) + kClearance) break;
        camera.pitch += glm::radians(4.f);
    }
}
