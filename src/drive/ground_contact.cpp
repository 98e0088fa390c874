#include "drive/ground_contact.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include "drive/car.h"

namespace {

constexpr float kSteepest = 0.6f;  // rise per metre that the car tilts with

// Whether the ground runs from one wheel to another without a step.
bool connected(const World& world, const CarPose& car, const std::array<Surface, 4>& under, size_t from, size_t to) {
    constexpr float kStride = 0.3f;     // m
    constexpr float kSteepWalk = 1.5f;  // rise per metre
    const glm::vec2 start = car.at(kWheels[from].across, kWheels[from].along);
    const glm::vec2 way = car.at(kWheels[to].across, kWheels[to].along) - start;
    const float length = glm::length(way);
    const int strides = std::max(1, static_cast<int>(std::ceil(length / kStride)));
    const float step = kSteepWalk * length / strides;
    float last = under[from].height;
    if (std::abs(under[to].height - last) <= step) return true;  // a car may straddle what lies between
    for (int k = 1; k <= strides; ++k) {
        const float next = k == strides ? under[to].height : world.under(start + way * (float(k) / strides), car.pos.y).height;
        if (std::abs(next - last) > step) return false;
        last = next;
    }
    return true;
}

// The mean rise over two pairs of wheels, of those that both stand on the car's ground.
float slope(const WheelGround& ground, std::array<size_t, 2> high, std::array<size_t, 2> low, float apart) {
    float sum = 0;
    int pairs = 0;
    for (int i = 0; i < 2; ++i) {
        if (!ground.reachable[high[i]] || !ground.reachable[low[i]]) continue;
        sum += ground.under[high[i]].height - ground.under[low[i]].height;
        ++pairs;
    }
    return pairs ? std::clamp(sum / (pairs * apart), -kSteepest, kSteepest) : 0;
}

}  // namespace

WheelGround groundUnder(const World& world, const CarPose& car) {
    WheelGround ground;
    for (size_t i = 0; i < 4; ++i) ground.under[i] = world.under(car.at(kWheels[i].across, kWheels[i].along), car.pos.y);
    const auto away = [&](size_t i) { return std::abs(ground.under[i].height - car.ground()); };
    size_t anchor = 0;
    for (size_t i = 1; i < 4; ++i)
        if (away(i) < away(anchor)) anchor = i;
    for (size_t i = 0; i < 4; ++i) ground.reachable[i] = i == anchor || connected(world, car, ground.under, anchor, i);

    ground.pitch = slope(ground, {0, 1}, {2, 3}, kWheelbase);
    ground.roll = slope(ground, {1, 3}, {0, 2}, kTrack);
    return ground;
}

void CarBodyPose::update(const World& world, const Car& car, const glm::vec3& before, float dt) {
    const CarPose pose = car.pose();
    const WheelGround under = groundUnder(world, pose);
    const glm::vec2 tilt(std::atan(under.pitch), std::atan(under.roll));
    if (!ready) ground = tilt;
    ready = true;
    if (dt <= 0) return;

    const glm::vec2 ahead = pose.forward(), right = pose.right();
    if (car.overEdge) {
        constexpr float kTipping = 0.55f;  // rad
        const glm::vec2 edge(car.edgeDir.x, car.edgeDir.z);
        const glm::vec2 tipped = -kTipping * glm::vec2(glm::dot(edge, ahead), glm::dot(edge, right));
        ground = glm::mix(ground, glm::clamp(tipped, -kTipping, kTipping), blend(3, dt));
    } else {
        const bool flying = std::ranges::none_of(car.wheels, &Car::Wheel::contact);
        ground = glm::mix(ground, tilt, blend(flying ? 0.8f : 12, dt));
    }

    constexpr float kMostFelt = 15;  // m/s^2
    const glm::vec3 pull = (car.vel - before) / dt + glm::vec3(0, 9.81f, 0);
    const glm::vec3 nose = glm::normalize(glm::vec3(ahead.x, under.pitch, ahead.y));
    const glm::vec3 side = glm::normalize(glm::vec3(right.x, under.roll, right.y));
    const glm::vec2 now(glm::dot(pull, nose), glm::dot(pull, side));
    felt = glm::mix(felt, glm::clamp(now, -kMostFelt, kMostFelt), blend(4, dt));
    lean.x = glm::mix(lean.x, std::clamp(0.006f * felt.x, -0.05f, 0.05f), blend(6, dt));
    lean.y = glm::mix(lean.y, std::clamp(0.009f * felt.y, -0.08f, 0.08f), blend(8, dt));
}
