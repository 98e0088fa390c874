#pragma once
// Three streets that meet on land that isn't flat.

#include <cmath>

#include "support/maps.h"

inline float slopeWithWaves(float x, float z) { return 0.08f * x + 0.06f * z + 1.5f * std::sin(x / 30 + 1); }

inline Network streetsOn(const Height& height) {
    Network map = crossingMap(3);
    map.terrain.originX = map.terrain.originZ = -200;
    map.terrain.setSize(400, 400);
    setGround(map.terrain, height);
    for (Node& node : map.nodes) node.pos.y = height(node.pos.x, node.pos.z) + 0.05f;
    return map;
}
