#pragma once
// The ground and the water as meshes over a range of the terrain's samples. All builders append.

#include <cstdint>
#include <vector>

#include "geometry/mesh.h"
#include "model/terrain.h"

// Columns x0..x1 and rows z0..z1 of the grid, both ends included: neighbouring ranges share their border.
struct SampleRange {
    int x0, z0, x1, z1;
};

inline constexpr float kGroundDrop = 0.04f;  // m; the ground is drawn this much too low, so that roads lying on it win

// The height at which the walls around the map end, below all ground at its edge: none shows more of them than it must.
float wallFoot(const Terrain& terrain);

// Every sample, with a wall down to `foot` from the map's own edges.
void buildGroundMesh(const Terrain& terrain, const SampleRange& range, float foot, std::vector<SurfVtx>& vertices,
                     std::vector<uint32_t>& indices);

// The same with every fourth sample, for the distance. Never above the full ground, so that it does not cover roads.
void buildFarGroundMesh(const Terrain& terrain, const SampleRange& range, float foot, std::vector<SurfVtx>& vertices,
                        std::vector<uint32_t>& indices);

// The water surface over the cells between these samples; the first tint component is the depth in metres,
// negative where the water has ended.
void buildWaterMesh(const Terrain& terrain, int x0, int z0, int x1, int z1, std::vector<SurfVtx>& vertices,
                    std::vector<uint32_t>& indices);
