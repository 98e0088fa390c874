#pragma once

#include <vector>

#include "formats/scenes/scene_model.h"
#include "geometry/geo_cache.h"

// The ground as triangles, open where a tunnel's tube comes through it.
void addGround(XPrim& prim, const Terrain& terrain, const std::vector<TunnelShape>& tunnels);
