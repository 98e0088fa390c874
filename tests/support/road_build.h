#pragma once
// Runs single phases of the road builder on the first road of a map.

#include <glm/geometric.hpp>
#include <vector>

#include "geometry/road_mesh.h"
#include "model/network.h"

// A level road from west to east, its end `a` at the origin.
Network straightRoadMap(const Profile& profile, float length = 100);

struct RoadEnds {
    EndKind start = EndKind::Junction, end = EndKind::Junction;
};

// What the phases add to the mesh of `map.roads.front()`, in a cache that knows nothing but the road's curve and that its
// traffic goes straight on.
MeshData buildPhases(const Network& map, const std::vector<void (*)(RoadBuild&)>& phases, const RoadEnds& ends = {});

// The tags of one kind, in order.
std::vector<MarkTag> tagsOf(const MeshData& mesh, MarkKind kind);

struct Box {
    glm::vec3 lo, hi;
};
Box boundsOf(const MeshData& mesh, const MarkTag& tag);  // of its paint
Box surfaceBounds(const MeshData& mesh);

// m² of the triangles whose first vertex is wanted.
template <class Wanted>
float surfaceArea(const MeshData& mesh, const Wanted& wanted) {
    float sum = 0;
    for (size_t i = 0; i < mesh.surfIndices.size(); i += 3) {
        const SurfVtx &a = mesh.surfVerts[mesh.surfIndices[i]], &b = mesh.surfVerts[mesh.surfIndices[i + 1]],
                      &c = mesh.surfVerts[mesh.surfIndices[i + 2]];
        if (wanted(a)) sum += glm::length(glm::cross(b.pos - a.pos, c.pos - a.pos)) / 2;
    }
    return sum;
}
