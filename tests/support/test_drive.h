#pragma once
// A car on a map, driven by keys.

#include "drive/car.h"
#include "support/stage.h"

// Ground that rises eastwards, without a road.
inline Network hillside(float grade) {
    Network map;
    Terrain& terrain = map.terrain;
    float* heights = terrain.mutableData();
    for (int z = 0; z < terrain.resZ; ++z)
        for (int x = 0; x < terrain.resX; ++x) heights[z * terrain.resX + x] = grade * (terrain.originX + x * terrain.cell);
    terrain.updateBounds();
    return map;
}

inline constexpr float kNorth = 0, kEast = 1.5707963f, kWest = -kEast;

struct TestDrive {
    Stage stage;
    World world;
    Car car;
    Rng rng;

    TestDrive(Network map, const glm::vec3& at, float heading, float speed = 0)
        : stage(std::move(map)), world(stage.map, stage.geo) {
        car.parkFresh(world, at, heading);
        const glm::vec2 velocity = speed * car.pose().forward();
        car.vel = {velocity.x, 0, velocity.y};
    }

    void drive(float seconds, const DriveInput& keys = {}) {
        for (int i = 0; i < seconds * 120; ++i) step(keys);
    }
    void step(const DriveInput& keys) { car.step(1 / 120.f, keys, world, rng, {}); }
    // How high the car stands above what it drives on; `kRideHeight` at rest.
    float aboveGround() const { return car.pos.y - world.under({car.pos.x, car.pos.z}, car.pos.y).height; }
};
