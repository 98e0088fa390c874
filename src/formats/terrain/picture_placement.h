#pragma once
// Puts rasters and point clouds where they belong on a map: by their coordinate systems where both sides have one that is known
// here, else in the middle of the map. The note says in one sentence which it was.

#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "formats/terrain/point_cloud.h"
#include "formats/terrain/raster.h"
#include "geometry/projection.h"
#include "model/network.h"

bool epsgSupported(int epsg);
bool epsgToLatLon(int epsg, double x, double y, LatLon& out);  // false when it can't be converted
int utmZoneOfEpsg(int epsg, bool* south = nullptr);            // 0 = it is none of UTM

// A point of a coordinate system on the map, at height 0. False when it can't be converted.
bool epsgToMap(const Network& map, int epsg, double x, double y, glm::vec3& out);

// Map x = a0 + a1 column + a2 row, z = a3 + a4 column + a5 row.
void placeRaster(const Network& map, const Raster& raster, double affine[6], std::string* note = nullptr);

void pointsToMap(const Network& map, const PointCloud& cloud, std::vector<glm::vec3>& out, std::string* note = nullptr);

// Of points on the map that lie far above or below the ground: says so, and what moves them. Else empty.
std::string farFromGround(const Network& map, const std::vector<glm::vec3>& points);
