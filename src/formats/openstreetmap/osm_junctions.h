#pragma once
// Streets that meet at one place make one junction, though OpenStreetMap can have several nodes there.

#include <vector>

#include "formats/openstreetmap/osm_stretches.h"
#include "model/network.h"

// Joins nodes of a flat map where no street has room between the two, as where side streets meet a street nearly opposite each
// other. Streets that go straight on stay so. `stretches` belong to the roads, in their order.
void joinCloseJunctions(Network& map, std::vector<OsmStretch>& stretches);

// Removes dead ends that do not lead out of the street which they leave: no car could stand there, or it is drawn twice.
void dropStubs(Network& map, std::vector<OsmStretch>& stretches);
