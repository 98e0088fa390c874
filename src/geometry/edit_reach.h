#pragma once
// What an edit reaches: the roads and junctions that have to be built again, beside those that were edited. `GeoCache::update`
// asks for them step by step, since what one step changes decides what the next one reaches.

#include <vector>

#include "geometry/geo_cache.h"
#include "model/ids.h"
#include "model/plane.h"

// What was edited since the last update.
struct EditedParts {
    Ids roads, nodes;
    bool everything = false;
    std::vector<Extent> swept;  // where roads ran that are gone or run differently now, and where these and the edited ones run
};

struct Reach {
    Ids roads, nodes;
};

void addEnds(const Network& map, const Ids& roads, Ids& nodes);
void addRoadsAt(const Network& map, const Ids& nodes, Ids& roads);

// The roads whose centrelines may have changed.
Ids roadsToTrace(const Network& map, const EditedParts& parts);

// Notes where the edited roads and those with another centreline run now.
void addNewExtents(const GeoCache& cache, const Ids& changedRoads, EditedParts& parts);

// The junctions that depend on what was edited or runs differently now, and the roads at them.
Reach reachOf(const GeoCache& cache, const Network& map, const EditedParts& parts, const Ids& changedRoads);

// The roads whose surface may lie beside one of the given ones.
void addRoadsBeside(const GeoCache& cache, const Ids& roads, Ids& beside);

// The roads that lie beside the given ones or beside where roads ran before, and these themselves.
Ids roadsBeside(const GeoCache& cache, const EditedParts& parts, const Ids& roads);

// The roads whose cuttings an edit can have changed.
Ids roadsOfCuttings(const GeoCache& cache, const Network& map, const EditedParts& parts, const Ids& edited);
