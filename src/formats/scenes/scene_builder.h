#pragma once

#include "formats/export_options.h"
#include "formats/scenes/scene_model.h"
#include "geometry/geo_cache.h"

// The map as a scene: a few large meshes for the ground, the water, the roads and each kind of marking, and a node for every
// model that stands in it. `geo` holds the map's up-to-date geometry; the models are read from the folder `assets`. What does not
// load is left out.
XScene buildScene(const Network& map, const GeoCache& geo, const std::string& assets, const ExportOptions& options);
