#pragma once
// Guard rails, walls, fences and bollards along a road. `GeoCache::barrierSpan` says which stretch to build.

#include "geometry/mesh.h"
#include "model/network.h"

// The colours of a barrier. Kinds that mean something else to a sensor differ in them, if only just: exports and ground truth
// tell a surface by its colour.
struct BarrierTints {
    glm::vec3 body, post;
};
BarrierTints barrierTints(BarrierKind kind);

void buildBarrierMesh(MeshData& mesh, const Curve& curve, const Profile& profile, const Barrier& barrier, float s0, float s1);
