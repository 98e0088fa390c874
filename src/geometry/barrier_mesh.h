#pragma once
// Guard rails, walls, fences and bollards along a road. `GeoCache::barrierSpan` says which stretch to build.

#include "geometry/mesh.h"
#include "model/network.h"

void buildBarrierMesh(MeshData& mesh, const Curve& curve, const Profile& profile, const Barrier& barrier, float s0, float s1);
