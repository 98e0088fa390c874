#pragma once
// Keeps the body of a car out of what stands in its way. Every function returns how far the car has to move, in plan.

#include <glm/vec2.hpp>

#include "drive/car_pose.h"
#include "drive/drive_world.h"
#include "drive/ground_contact.h"

enum class CarHalf { Front, Rear };

// A step of the car, done but for the obstacles.
struct CarMove {
    CarPose before, now;
    WheelGround ground;     // under `now`
    glm::vec2 velocity{0};  // m/s
    bool overEdge = false;  // the car tips over an edge, so what was above it before the step stops it no more than then
};

// Pushes the car out of solid things: props, posts, piers.
glm::vec2 resolve(const Obstacles& obstacles, const CarPose& car, CarHalf half);

// Pushes the car back from barriers and the walls of tunnels, to the side where the step began, and from ground too high to
// climb: on any road.
glm::vec2 clampToHighway(const World& world, const Obstacles& obstacles, const CarMove& move, CarHalf half);

// Off a raised edge that holds the body up while the car's middle hangs lower. `depth` gets how far the edge rises above the
// car's ground. Zero when there is no such edge.
glm::vec2 edgeOverhang(const World& world, const CarPose& car, const WheelGround& ground, float& depth);
