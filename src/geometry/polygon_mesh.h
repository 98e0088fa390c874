#pragma once
// Strips, fans and polygons, of which the surfaces of roads and junctions are made.

#include <glm/vec3.hpp>
#include <vector>

#include "geometry/mesh.h"

// Triangles between two rows of vertices that were added in turns, from `first` on.
void joinStrip(MeshData& mesh, uint32_t first, int quads);

// A polygon around a centre.
void addFan(MeshData& mesh, const glm::vec3& centre, const std::vector<glm::vec3>& rim, const glm::vec3& normal,
            const glm::vec3& tint, int material);

// A fan, or where the outline bends back behind the centre, a mesh of the outline alone. It runs clockwise seen from above.
void fillOutline(MeshData& mesh, const glm::vec3& centre, const std::vector<glm::vec3>& outline, const glm::vec3& normal,
                 const glm::vec3& tint, int material);

// Drops the triangles that have no area, and the level ones that do not turn the given way, seen from above: where edges cross,
// strips and polygons fold over ground that their neighbours cover.
void dropFolds(MeshData& mesh, bool clockwise);
