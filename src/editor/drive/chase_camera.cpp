#include "editor/drive/chase_camera.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/gtc/constants.hpp>
#include <glm/trigonometric.hpp>

#include "geometry/tunnel_shape.h"
#include "model/plane.h"

namespace {

float wrapped(float angle) { return std::remainder(angle, glm::two_pi<float>()); }

// Higher up from farther away.
float pitchFor(float distance) {
    constexpr float kUsual = 11, kPerMetre = 0.9f, kMost = 30;  // m, degrees
    const float beyond = (distance - kUsual) * kPerMetre;
    return glm::radians(beyond < -4 ? 7 : std::min(beyond, kMost) + 11);
}

// How far along a line from `from` a body stands, as a share of it; 1 when the line misses it.
float entry(const Solid& solid, const glm::vec3& from, const glm::vec3& line) {
    constexpr float kMargin = 0.4f;  // m that the lens stays away
    const glm::vec2 start = inPlan(from) - solid.centre, way = inPlan(line);
    const float starts[] = {glm::dot(start, solid.axis), glm::dot(start, solid.across()),
                            from.y - (solid.bottom + solid.top) / 2};
    const float ways[] = {glm::dot(way, solid.axis), glm::dot(way, solid.across()), line.y};
    const float halves[] = {solid.half.x, solid.half.y, (solid.top - solid.bottom) / 2};
    float enters = 0, leaves = 1;
    for (int i = 0; i < 3; ++i) {
        const float half = halves[i] + kMargin;
        const float towards = std::abs(ways[i]) < 1e-6f ? std::copysign(1e-6f, ways[i]) : ways[i];
        const float a = (-half - starts[i]) / towards, b = (half - starts[i]) / towards;
        enters = std::max(enters, std::min(a, b));
        leaves = std::min(leaves, std::max(a, b));
    }
    return enters < leaves ? enters : 1;
}

// Behind the wall of a tunnel, or hardly before it.
bool inRock(const World& world, const glm::vec3& lens) {
    constexpr float kInside = 0.4f;  // m from the wall
    return world.inHill(inPlan(lens), lens.y, -kTubeMargin - kInside);
}

// The share of a line of sight that no house, wall, hill or bridge cuts off. Slim things only pass through the picture, and the
// renderer fades them.
float clearPart(const World& world, const glm::vec3& from, const glm::vec3& line) {
    constexpr float kSlim = 1.5f;  // m, half of what is wide enough to hide a car
    constexpr float kStep = 0.5f;  // m between places that are looked at
    constexpr float kDeck = 1.3f;  // m from a bridge's surface down to where the lens is clear of it
    float clear = 1;
    const glm::vec2 middle = inPlan(from + line / 2.f);
    const Obstacles& around = world.around(middle, glm::length(inPlan(line)) / 2);
    for (const Solid& solid : around.solids)
        if (solid.box && std::max(solid.half.x, solid.half.y) > kSlim) clear = std::min(clear, entry(solid, from, line));
    for (const Wall& wall : around.walls) {
        const glm::vec2 along = wall.b - wall.a;
        const float length = glm::length(along);
        clear = std::min(
            clear,
            entry({(wall.a + wall.b) / 2.f, along / length, {length / 2, wall.halfWidth}, wall.bottom, wall.top}, from, line));
    }
    const int steps = static_cast<int>(glm::length(line) / kStep);
    for (int i = 1; i < steps && i < clear * steps; ++i) {
        const glm::vec3 p = from + line * (float(i) / steps);
        const auto deck = world.surface(inPlan(p), p.y + kDeck);
        if (inRock(world, p) || (deck && deck->height > p.y)) return float(i - 1) / steps;
    }
    return clear;
}

float freeDistance(const World& world, const Camera& camera) {
    return clearPart(world, camera.target, camera.eye() - camera.target) * camera.distance;
}

// Under a low bridge there is only room behind the car for a lens that looks along the ground. Returns how much.
float stoop(const World& world, Camera& camera, float level, float wanted) {
    constexpr float kLower = 0.7f;  // m
    constexpr int kSteps = 5;
    const Camera upright = camera;
    for (int i = 1; i <= kSteps; ++i) {
        const float share = float(i) / kSteps;
        camera.target.y = upright.target.y - share * kLower;
        camera.pitch = glm::mix(upright.pitch, level, share);
        if (const float free = freeDistance(world, camera); free >= wanted) return free;
    }
    camera = upright;
    return 0;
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

    // In front of what would hide the car at once, and back again slowly.
    constexpr float kClosest = 3.5f, kNearest = 1;  // m
    const float closest = std::min(kClosest, distance);
    float free = freeDistance(world, camera);
    if (free < closest) free = stoop(world, camera, -pose.ground.x, closest);
    camera.distance = closest;
    // Too near to the car one sees more than from within the rock.
    const float room = std::max(free, inRock(world, camera.eye()) ? std::min(kNearest, closest) : closest);
    near = std::min(room, near + (distance - near) * (1 - std::exp(-2 * dt)));
    camera.distance = near;

    constexpr float kClearance = 0.6f;  // m
    constexpr int kMostRaises = 8;
    for (int i = 0; i < kMostRaises; ++i) {
        const glm::vec3 eye = camera.eye();
        if (eye.y > world.height({eye.x, eye.z}, eye.y) + kClearance) break;
        camera.pitch += glm::radians(4.f);
    }
}
