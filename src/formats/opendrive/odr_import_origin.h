#pragma once
// Where the map of an OpenDRIVE file lies: in the file, and on the earth.

#include <glm/vec2.hpp>
#include <string>

#include "formats/opendrive/odr_map.h"
#include "model/network.h"

inline constexpr double kFarthestPlace = 1e8;  // m from the origin; what lies farther is damage

// Where in the file the origin of a map made from it lies.
glm::dvec2 openDriveOrigin(const OdrMap& file);

// The place of that origin by the file's projection and offset; not set when nothing tells.
GeoOrigin placeOnEarth(const OdrMap& file, const glm::dvec2& origin);

// Whether the file gives a place on Earth, be it in a coordinate system that is not known here.
bool saysItsPlace(const OdrMap& file, const glm::dvec2& origin);

// The number behind "+key=" in a PROJ text: 0 when it is none, and NaN when the key is absent.
double proj4Param(const std::string& projection, const std::string& key);
