#pragma once
// Open cuttings: a road that comes up from a tunnel lies between walls until it is level with the ground.

#include <vector>

#include "geometry/geo_cache.h"
#include "model/terrain_sculpt.h"

// All of a map, in the order of their roads' ids.
std::vector<Cutting> findCuttings(const GeoCache& cache, const Network& map);

// Those of some roads, which `sunkenWith` found.
std::vector<Cutting> findCuttings(const GeoCache& cache, const Network& map, const std::vector<uint32_t>& roads);

// Where the ground is open along all roads of a map, after it has changed at `places`: it is looked for again on the roads there,
// without walls. The others keep their cuttings of `before`.
std::vector<Cutting> openGround(const GeoCache& cache, const Network& map, const std::vector<Cutting>& before,
                                const std::vector<TerrainRegion>& places);

// The roads whose cuttings can depend on the given ones: those under ground that meet them or lie beside them, and so on. In the
// order of their ids, as the given ones are.
std::vector<uint32_t> sunkenWith(const GeoCache& cache, const Network& map, const std::vector<uint32_t>& roads);

// m; a wall's face is towards the road, and the ground ends in its middle.
inline constexpr float kWallThickness = 0.4f;

// Whether the ground is open at a place of the plan.
bool insideCutting(const std::vector<Cutting>& cuttings, const glm::vec2& p);
bool insideCutting(const Cutting& cutting, const glm::vec2& p);
bool insideCutting(const Cutting::Triangle& triangle, const glm::vec2& p);
