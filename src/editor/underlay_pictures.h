#pragma once
// What the graphics card gets of an underlay: a picture on a mesh over the ground, or coloured points.

#include <cstdint>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <vector>

#include "formats/terrain/point_cloud.h"
#include "formats/terrain/raster.h"
#include "model/terrain.h"
#include "render/image.h"

inline constexpr int kLargestUnderlayPicture = 4096;  // px on its longer side

// An elevation model lit from its upper left; `metresPerPixel` says how steep its slopes are.
Image reliefPicture(const Raster& raster, double metresPerPixel);

struct DrapedMesh {
    std::vector<glm::vec3> positions;
    std::vector<glm::vec2> texcoords;
    std::vector<uint32_t> indices;
};

// A raster of that many pixels, laid on the ground. Map x = a0 + a1 column + a2 row, z = a3 + a4 column + a5 row.
DrapedMesh drapedMesh(const Terrain& terrain, int width, int height, const double affine[6]);

// What `UnderlayRef::colourBy` says, in the map's file, too.
enum PointColours : int { kByHeight, kByIntensity, kByClass, kOwnColours };

// Three bytes a point; `positions` are its points on the map.
std::vector<uint8_t> pointColours(const PointCloud& cloud, const std::vector<glm::vec3>& positions, int colourBy);
