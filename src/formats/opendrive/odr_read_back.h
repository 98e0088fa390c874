#pragma once
// The map's own export as a simulator reads it, for whoever wants to know what became of the map.

#include <string>

#include "formats/opendrive/odr_export.h"
#include "formats/opendrive/odr_map.h"

struct OdrReadBack {
    OdrMap map;
    OdrStats stats;
    bool written = false, read = false;
    std::string error;  // why one of them failed
};

OdrReadBack readBackOpenDrive(const Network& map, const GeoCache& cache);
