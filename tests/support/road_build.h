#pragma once
// Runs single phases of the road builder on the first road of a map.

#include <vector>

#include "geometry/road_mesh.h"
#include "model/network.h"

// A level road from west to east, its end `a` at the origin.
Network straightRoadMap(const Profile& profile, float length = 100);

struct RoadEnds {
    EndKind start = EndKind::Junction, end = EndKind::Junction;
};

// What the phases add to the mesh of `map.roads.front()`, in a cache that knows nothing but the road's curve.
MeshData buildPhases(const Network& map, const std::vector<void (*)(RoadBuild&)>& phases, const RoadEnds& ends = {});

// The tags of one kind, in order.
std::vector<MarkTag> tagsOf(const MeshData& mesh, MarkKind kind);

struct Box {
    glm::vec3 lo, hi;
};
Box boundsOf(const MeshData& mesh, const MarkTag& tag);  // of its paint
Box surfaceBounds(const MeshData& mesh);
