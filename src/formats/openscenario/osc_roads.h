#pragma once
// The road network that lies beside a scenario of either language. Private to their exports.

#include <string>

#include "formats/opendrive/odr_export.h"
#include "formats/output_files.h"

// Adds the map as OpenDRIVE to the files of an export. False, with a sentence, where another program wrote what lies there: it
// can be the file that the map was made from, and nobody asked to replace it.
bool addRoads(OutputFiles& files, const std::string& path, const Network& map, const GeoCache& geo, const OdrOptions& options,
              OdrStats& stats, std::string* error);
