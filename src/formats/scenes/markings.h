#pragma once
// Road paint as things of their own: one entity for each line, arrow, word or crosswalk, with a shape that needs no mesh.
//
// The entities of a whole map have the ids by which the exported scene and the ground truth name them.

#include <vector>

#include "geometry/mesh.h"

struct GeoCache;
struct Network;

bool isSymbol(MarkKind kind);  // an arrow, a word or a picture: paint that has a reading direction

struct MarkingEntity {
    int id = 0;  // from 1, by its place in the list
    MarkTag tag;
    float heading = 0;               // degrees in which a symbol is read: 0 east, 90 north
    std::vector<glm::vec3> line;     // along the lane boundary, for lane lines...
    std::vector<glm::vec3> outline;  // ...and round the paint, for everything else
    glm::vec3 boundsMin{1e30f}, boundsMax{-1e30f};
    const MeshData* mesh = nullptr;  // that it was read from; valid until that is rebuilt
    int tagIndex = 0;                // in `mesh`

    MarkKind kind() const { return MarkKind(tag.kind); }
};

// Appends the entities of one mesh.
void collectMarkings(const Network& map, const GeoCache& geo, const MeshData& mesh, std::vector<MarkingEntity>& out);

std::vector<MarkingEntity> markingEntities(const Network& map, const GeoCache& geo);
