#pragma once
// The world that a car drives in: ground under its wheels, and what stops its body.
//
// Only the surroundings of the car are ever made ready, block by block, when something first asks about them. The map and its
// geometry must stay as they are while a world lives; one thread at a time may ask.

#include <cstdint>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "drive/obstacles.h"
#include "geometry/geo_cache.h"
#include "model/network.h"

// A place to stand on.
struct Surface {
    float height = 0;
    glm::vec3 normal{0, 1, 0};
};

// Places in plan are (x, z).
class World {
public:
    World(const Network& map, const GeoCache& geo, ModelSizes sizes = {});
    ~World();

    // The highest road, junction or ground that a body at `fromY` can be on: what is up to half a metre above that counts, a
    // bridge overhead does not. Ground lies on top of roads far below it, such as tunnels, but not of roads from `firmFrom` on.
    std::optional<Surface> surface(const glm::vec2& at, float fromY, float firmFrom = 1e9f) const;
    // For what is put down or looks around: when nothing is that low, the next thing above.
    float height(const glm::vec2& at, float fromY) const;
    // For what moves: it may fall, but never rises to what lies above it.
    Surface under(const glm::vec2& at, float fromY) const;
    // Inside a hill, and not in a tunnel. Cars cut the corners of junctions under ground, so some m beside a tube count as
    // inside.
    bool inHill(const glm::vec2& at, float y, float besideTube = 1) const;

    float grip = 1;  // of the ground everywhere, times that of a dry road

    // Where a car gets that wants to go from `before` to `to`: not beyond the map's edge, nor from land into deep water.
    glm::vec3 keepOnLand(const glm::vec3& to, const glm::vec3& before) const;

    // What stands within `reach` metres to either side of a place. Valid until the next call.
    const Obstacles& around(const glm::vec2& at, float reach) const;

private:
    struct Block;
    struct Ground {  // of the terrain
        float height = 0;
        glm::vec2 slope{0};  // rise per metre
    };
    // Something that has ground or obstacles, and where it lies.
    struct Part {
        enum class Kind : uint8_t { Road, Junction, Tunnel, Cutting, Prop } kind;
        uint32_t index;  // in its list
        glm::vec2 min, max;
    };

    const Block& blockAt(int x, int z) const;
    void fill(Block& block) const;
    const Obstacles& obstaclesOf(uint32_t part) const;
    bool inTunnel(const glm::vec3& p, float spare = 0) const;  // or in a cutting; m beside a tube that count, too
    std::optional<Ground> groundAt(const glm::vec2& at) const;

    const Network& map_;
    const GeoCache& geo_;
    std::vector<Part> parts_;
    // Filled while driving.
    mutable ObstacleMaker maker_;
    mutable std::unordered_map<uint32_t, Obstacles> obstacles_;  // by part
    mutable std::unordered_map<uint64_t, std::unique_ptr<Block>> blocks_;
    mutable const Block* last_ = nullptr;  // asked for
    mutable Obstacles around_;
};
