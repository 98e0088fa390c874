// The paint of all decals of a map in one mesh. An edit repaints only the decals it touched.

#include <algorithm>
#include <cstring>

#include "geometry/decal_mesh.h"
#include "geometry/geo_cache.h"

namespace {

static_assert(sizeof(Decal) == 40, "compared byte by byte: no padding");

bool sameDecal(const Decal& a, const Decal& b) { return std::memcmp(&a, &b, sizeof(Decal)) == 0; }

// A decal whose road is gone paints nothing.
void paint(const GeoCache& geometry, const Network& map, const Decal& decal, MeshData& mesh) {
    const TagContext context(decal.road);
    const Road* road = map.road(decal.road);
    const RoadGeo* entry = geometry.road(decal.road);
    if (decal.road == 0)
        emitDecal(mesh, nullptr, nullptr, decal);
    else if (road && entry)
        emitDecal(mesh, &entry->curve, &road->profile, decal);
}

// Puts the new paint where the old one was. False when it has another size.
bool repaint(MeshData& mesh, const PlacedDecal& place, const MeshData& fresh) {
    if (fresh.markVerts.size() != place.vertices) return false;
    std::copy(fresh.markVerts.begin(), fresh.markVerts.end(), mesh.markVerts.begin() + place.vertex);
    if (fresh.tags.empty()) return true;
    MarkTag& tag = mesh.tags[place.tag];
    const uint32_t first = tag.first, end = tag.end;
    tag = fresh.tags.front();
    tag.first = first;
    tag.end = end;
    return true;
}

}  // namespace

void GeoCache::buildDecals(const Network& map) {
    decals.clear();
    placedDecals.clear();
    for (const Decal& decal : map.decals) {
        PlacedDecal place{decal, static_cast<uint32_t>(decals.markVerts.size()), 0, static_cast<uint32_t>(decals.tags.size())};
        paint(*this, map, decal, decals);
        place.vertices = static_cast<uint32_t>(decals.markVerts.size()) - place.vertex;
        placedDecals.push_back(place);
    }
    if (gpu) uploadMark(decalGpu, decals.markVerts, decals.markIndices);
}

void GeoCache::updateDecals(const Network& map, const std::vector<uint32_t>& changedRoads) {
    if (placedDecals.size() != map.decals.size()) return buildDecals(map);
    bool repainted = false;
    MeshData fresh;
    for (size_t i = 0; i < map.decals.size(); ++i) {
        const Decal& decal = map.decals[i];
        PlacedDecal& place = placedDecals[i];
        const bool moved = std::binary_search(changedRoads.begin(), changedRoads.end(), decal.road);
        if (!moved && sameDecal(decal, place.decal)) continue;
        fresh.clear();
        paint(*this, map, decal, fresh);
        if (!repaint(decals, place, fresh)) return buildDecals(map);
        place.decal = decal;
        repainted = true;
    }
    if (gpu && repainted) uploadMark(decalGpu, decals.markVerts, decals.markIndices);
}
