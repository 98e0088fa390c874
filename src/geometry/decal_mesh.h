#pragma once
// Painted road symbols (arrows, words, bicycles) as textured paint that bends with the road.

#include "geometry/mesh.h"
#include "model/network.h"

// Adds one symbol with its tag. Without a curve it lies free at `decal.pos`; without a profile it ignores raised lanes.
// On a road, a `TagContext` says which one it is.
void emitDecal(MeshData& mesh, const Curve* curve, const Profile* profile, const Decal& decal);
