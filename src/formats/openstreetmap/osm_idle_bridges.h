#pragma once
// Bridges that cross no road lie on the flat ground of an imported map. Piers tell where they are: the hills that come later have
// a river there.

#include <vector>

#include "formats/openstreetmap/osm_file.h"
#include "formats/openstreetmap/osm_rings.h"
#include "model/network.h"

// `places`: where the nodes of the file lie. Call it under an `IndexScope` of the map.
void addIdlePiers(Network& map, const OsmFile& file, const std::vector<OsmPlace>& places);
