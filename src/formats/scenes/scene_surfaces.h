#pragma once
// Road surfaces and paint as parts of an export scene.

#include "formats/scenes/scene_model.h"
#include "geometry/mesh.h"
#include "model/semantics.h"

// Puts the surfaces of all meshes into the scene's "Roads", with a material for each kind and colour of surface.
void addSurfaces(XScene& scene, const std::vector<const MeshData*>& meshes);
size_t surfaceBytes(const MeshData& mesh);  // that its surfaces take there
size_t bytesOf(const XPrim& prim);

// Appends the paint between two positions in `markIndices`. What the renderer does for each pixel becomes geometry here: dashes
// are cut out, and each piece gets its place in the road-marking atlas.
void addPaint(XPrim& prim, const MeshData& mesh, uint32_t first, uint32_t end, float entityId);

// The class and the material as the extras of a glTF material or node.
XExtras semanticExtras(SemClass semClass, SensorMat material);
