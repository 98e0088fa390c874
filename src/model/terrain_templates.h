#pragma once
// The landscapes that a new map can start from. A template and a seed always give the same ground.

#include <cstdint>

#include "model/terrain.h"

enum class MapTemplate : int { Flat, Water, Plains, Hills, Mountains, Islands, Lakes, RiverValley };
inline constexpr int kMapTemplateCount = 8;

const char* mapTemplateName(MapTemplate value);
const char* mapTemplateDescription(MapTemplate value);

uint32_t randomSeed();  // a new one each time

// Replaces heights and water on the terrain's present grid.
void applyTemplate(Terrain& terrain, MapTemplate value, uint32_t seed);
