#include "support/road_build.h"

#include <algorithm>

Network straightRoadMap(const Profile& profile, float length) {
    Network map;
    const uint32_t west = map.addNode({0, 0, 0}), east = map.addNode({length, 0, 0});
    Road& road = *map.road(map.addRoad(west, east, profile));
    road.lightsRight = false;
    return map;
}

MeshData buildPhases(const Network& map, const std::vector<void (*)(RoadBuild&)>& phases, const RoadEnds& ends) {
    const Road& road = map.roads.front();
    const RoadItemIndex items(map);
    GeoCache cache;
    RoadGeo& geo = cache.roads[road.id];
    geo.curve = map.roadCurve(road);
    const float length = geo.curve.length;
    MeshData mesh;
    RoadBuild build{cache, map, road, items, geo.curve, ends.start, ends.end, mesh};
    build.s1 = length;
    build.lanes = int(road.profile.lanes.size());
    build.sectionA = road.profile.at(0);
    build.sectionB = road.profile.at(length);
    const TagContext context(road.id);
    for (int lane = 0; lane < build.lanes; ++lane)
        for (const uint8_t end : {0, 1})
            cache.nodes[end ? road.b : road.a].arriving.push_back({road.id, end, kTurnStraight, lane});
    layOutRoadEnds(build, geo);
    for (const auto phase : phases) phase(build);
    return mesh;
}

std::vector<MarkTag> tagsOf(const MeshData& mesh, MarkKind kind) {
    std::vector<MarkTag> found;
    std::copy_if(mesh.tags.begin(), mesh.tags.end(), std::back_inserter(found),
                 [&](const MarkTag& tag) { return tag.kind == static_cast<uint8_t>(kind); });
    return found;
}

Box boundsOf(const MeshData& mesh, const MarkTag& tag) {
    Box box{glm::vec3(1e30f), glm::vec3(-1e30f)};
    for (uint32_t i = tag.first; i < tag.end; ++i) {
        const glm::vec3& p = mesh.markVerts[mesh.markIndices[i]].pos;
        box = {glm::min(box.lo, p), glm::max(box.hi, p)};
    }
    return box;
}

Box surfaceBounds(const MeshData& mesh) {
    Box box{glm::vec3(1e30f), glm::vec3(-1e30f)};
    for (const SurfVtx& v : mesh.surfVerts) box = {glm::min(box.lo, v.pos), glm::max(box.hi, v.pos)};
    return box;
}
