#pragma once
// What a car runs into: barriers, tunnel walls, piers, signs, trees and whatever else stands on the map, as simple upright
// bodies.

#include <functional>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <unordered_map>
#include <vector>

#include "geometry/geo_cache.h"
#include "geometry/road_items.h"
#include "model/network.h"

// A straight piece of wall. Points of the plan are (x, z).
struct Wall {
    glm::vec2 a{0}, b{0};
    float bottom = 0, top = 0;
    float halfWidth = 0;
    bool ofTunnel = false;  // or of a cutting, which may reach into a road that joins inside
};

// A box, or a round post.
struct Solid {
    glm::vec2 centre{0};
    glm::vec2 axis{1, 0};  // unit vector along `half.x`; `half.y` lies across it
    glm::vec2 half{0};     // m; of a post its radius and 0
    float bottom = 0, top = 0;
    bool box = false;
    bool roadside = false;  // placed by rule along a road, which may put it on another one

    glm::vec2 across() const { return {-axis.y, axis.x}; }
    float reach() const { return glm::length(half); }
};

struct Obstacles {
    std::vector<Wall> walls;
    std::vector<Solid> solids;
};

// The sizes of the catalogue's models, from whoever has them loaded; without them every model is a post. Both return false for
// a model they do not know.
struct ModelSizes {
    std::function<bool(int model, glm::vec3& low, glm::vec3& high)> bounds;
    // What the model covers in plan at a height above its lowest point; the heights of `low` and `high` mean nothing.
    std::function<bool(int model, float height, glm::vec3& low, glm::vec3& high)> footprint;
};

// Makes bodies of the map's things. Asks for the size of a model once.
class ObstacleMaker {
public:
    ObstacleMaker(const Network& map, const GeoCache& geo, ModelSizes sizes);

    Obstacles ofRoad(const Road& road);
    Obstacles ofTunnel(const TunnelShape& tunnel) const;
    Obstacles ofCutting(const Cutting& cutting) const;
    Obstacles ofProp(const Prop& prop);
    float reachOf(const Prop& prop);  // m around its position

private:
    struct Shape {
        enum class Kind { None, Post, Tree, Box } kind = Kind::Post;
        glm::vec3 low{0}, high{0};  // model units
    };
    const Shape& shapeOf(int model);
    void addModel(int model, const glm::mat4& transform, float radius, std::vector<Solid>& solids);

    const Network& map_;
    const GeoCache& geo_;
    ModelSizes sizes_;
    RoadItemIndex items_;
    std::unordered_map<int, Shape> shapes_;
};
