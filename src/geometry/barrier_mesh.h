#pragma once
// Guard rails, walls, fences and bollards along a road. `GeoCache::barrierSpan` says which stretch to build.

#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <vector>

#include "geometry/mesh.h"
#include "model/network.h"

void buildBarrierMesh(MeshData& mesh, const Curve& curve, const Profile& profile, const Barrier& barrier, float s0, float s1);

// A line that a cross-section is swept along.
struct Rail {
    std::vector<glm::vec3> points;
    std::vector<glm::vec3> sides;  // right of travel, at each point
};

// Sweeps a closed section of (x, y) points, x across the rail and y up. `mirror` (+1 or -1) turns x over, `offset` is added
// to x. The underside of a section is left open; `caps` close the ends.
void extrudeSection(MeshData& mesh, const Rail& rail, const std::vector<glm::vec2>& section, float mirror, float offset,
                    const glm::vec3& colour, bool caps);
