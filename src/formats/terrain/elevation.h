#pragma once
// The ground takes its heights from elevation models. Surveys hand large ones out in tiles.

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "formats/terrain/raster.h"
#include "model/network.h"

struct ElevationModel {
    std::shared_ptr<const Raster> raster;
    std::array<double, 6> affine;  // from `placeRaster`
    float heightOffset;            // m, added to its heights
};

// The ground takes the model's heights where it has any; returns the number of samples that did. Hills beside the model stay, but
// ground that was level, or that went on from the edge of other models, goes on from all of them now, with what people shaped on
// it. `others`: models that the ground may have its heights from. `placeRoads` lays the roads on the new ground
// (geometry/roads_on_land.h).
int applyElevation(Network& map, const ElevationModel& model, const std::vector<ElevationModel>& others = {},
                   bool placeRoads = false);

// What the ground has from a model, with a height for each of its samples: little beside a large file that nobody needs any more.
// Nothing where it has other heights.
std::optional<ElevationModel> modelOfGround(const Terrain& terrain, const ElevationModel& model);
